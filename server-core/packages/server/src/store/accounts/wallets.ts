/** Wallets of the in-app currency: the balance, and the latest entries. */
import { AppError } from '@tarvesk/basics';
import { num, readList, type StoreCore } from '../database/core.ts';

interface WalletNote {
  kind?: string;
  to?: string;
  from?: string;
  note?: string;
  [field: string]: unknown;
}

interface WalletEntry extends WalletNote {
  /** What was paid. Negative when this user has paid it. */
  amount: number;
  at: number;
}

export interface WalletRecord {
  balance: number;
  /** The latest payments, newest first. */
  tx: WalletEntry[];
}

const ENTRIES_MAX = 200;

export const walletOps = (core: StoreCore) => {
  function wallet(userId: string): WalletRecord {
    core._run`INSERT OR IGNORE INTO wallets (userId, balance, tx) VALUES (${userId}, 0, '[]')`;
    const row = core._get`SELECT balance, tx FROM wallets WHERE userId = ${userId}`;
    return { balance: num(row?.balance), tx: readList(row?.tx) };
  }

  /** Changes the balance and gives the new one. */
  const credit = (userId: string, amount: number, note?: WalletNote): number =>
    core._tx(() => {
      const { balance, tx } = wallet(userId);
      const changed = balance + amount;
      // The database would store a larger balance, but it could not be read back.
      if (!Number.isSafeInteger(amount) || !Number.isSafeInteger(changed)) {
        throw new AppError('Некорректная сумма', { status: 400 });
      }
      if (changed < 0) throw new AppError('Недостаточно 🪙 на балансе');

      const entries = note ? [{ ...note, amount, at: core.now() }, ...tx].slice(0, ENTRIES_MAX) : tx;
      core._run`UPDATE wallets SET balance = ${changed}, tx = ${JSON.stringify(entries)}
        WHERE userId = ${userId}`;
      return changed;
    });

  const debit = (userId: string, amount: number, note?: WalletNote): number => credit(userId, -amount, note);

  return {
    wallet,
    credit,
    debit,

    /** Pays from one wallet to another, or fails without changing either. Gives what the sender has left. */
    transfer: (from: string, to: string, amount: number, note: Pick<WalletNote, 'note'>): number =>
      core._tx(() => {
        debit(from, amount, { kind: 'send', to, ...note });
        credit(to, amount, { kind: 'receive', from, ...note });
        return wallet(from).balance;
      }),
  };
};
