/** The in-app currency: balance, history, transfers and orders. */
import { errorMessage } from '@tarvesk/basics';
import { type Fields, fieldsOf, listOf, numberOr } from '@tarvesk/wire';
import { told } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import { asSent, bankOperations, wholeAmount } from './operations.ts';
import type { BankHistory, WalletMembers } from './types.ts';

const PAGE = 100;
/** Older wallet services don't divide the history into pages. So more entries are asked for at once. */
const OLD_PAGE = 200;

export const balanceIn = ({ balance }: Fields): number => numberOr(balance, 0);

export function tovels(c: Client) {
  const { order, pay, read } = bankOperations(c);

  async function unsignedHistory(): Promise<BankHistory> {
    const reply = await read('/api/tovels/history', { userId: c.userId, limit: OLD_PAGE });
    return { balance: balanceIn(reply), ops: listOf(reply.ops) };
  }

  const unknownHistory = (error: unknown): BankHistory => ({
    balance: 0,
    ops: [],
    ...told(error),
  });

  return {
    async bankBalance() {
      try {
        return balanceIn(await read('/api/tovels/balance', { userId: c.userId }));
      } catch {
        return 0;
      }
    },

    wallet: async () => ({ balance: await c.bankBalance(), tx: [] }),

    async bankHistory({ before, limit = PAGE } = {}) {
      try {
        const reply = await order('/api/tovels/history', { limit, ...(before ? { before } : {}) });
        return { balance: balanceIn(reply), ops: listOf(reply.ops), more: reply.more === true };
      } catch (error) {
        if (!/404|405|not found/i.test(errorMessage(error))) return unknownHistory(error);
        return unsignedHistory().catch(unknownHistory);
      }
    },

    async sendTovels(to, amount) {
      const reply = await pay('/api/tovels/transfer', { to, amount: wholeAmount(amount) });
      return { ok: true, balance: balanceIn(reply) };
    },

    buyTovels: async (amount, method = 'card', extra = null) =>
      pay('/api/tovels/buy', {
        tovels: wholeAmount(amount),
        method: asSent(method),
        ...fieldsOf(extra),
      }),

    tovelsPayUrl: (ref) => order('/api/tovels/payurl', { ref: asSent(ref) }),
    cryptoStatus: (ref) => order('/api/tovels/crypto-status', { ref: asSent(ref) }),
  } satisfies Partial<WalletMembers>;
}
