/** What remains of ended accounts, the duties of digital-legacy trustees, and the scans of the account clocks. */

import { num, readJson, type StoreCore, safePosition } from '../database/core.ts';
import type { AccountRecord } from './account-record.ts';

/** Stays for good after an account was deleted or became a memorial. */
export interface Tombstone {
  userId: string;
  at: number;
  reason: string | null;
  state: string;
  heir?: string;
  witnesses?: unknown;
  diedOn?: string;
  legacySealed?: unknown;
  [field: string]: unknown;
}

type Duty = Record<string, unknown> & { owner: string; at: number };

interface StoredAccount {
  userId: string;
  a: AccountRecord;
}

export const afterlifeOps = (core: StoreCore) => {
  const allAccounts = (): StoredAccount[] =>
    core
      ._p('SELECT userId, data FROM accounts')
      .all()
      .flatMap((row) => {
        const a = readJson<AccountRecord | null>(row.data, null);
        return a ? [{ userId: String(row.userId), a }] : [];
      });

  return {
    allAccounts,

    dueDeletions: (now = core.now()): StoredAccount[] =>
      allAccounts().filter(({ a }) => {
        const at = Number(a.deletion?.at);
        return at > 0 && at <= now;
      }),

    getTombstone(userId?: string | null): Tombstone | null {
      const id = String(userId ?? '');
      const row = core._p('SELECT at, reason, state, data FROM tombstones WHERE userId = ?').get(id);
      if (!row) return null;
      return {
        userId: id,
        at: num(row.at),
        reason: row.reason ? String(row.reason) : null,
        state: row.state ? String(row.state) : 'deleted',
        ...readJson<object>(row.data, {}),
      };
    },

    /** Replaces an earlier record whole. */
    putTombstone(userId: string, fields: Partial<Tombstone> = {}): void {
      const { userId: _, at, reason, state, ...others } = fields;
      core
        ._p('REPLACE INTO tombstones (userId, at, reason, state, data) VALUES (?, ?, ?, ?, ?)')
        .run(
          userId,
          safePosition(at) || core.now(),
          reason || 'self',
          state || 'deleted',
          JSON.stringify(others),
        );
    },

    putDuty(userId: string, owner: string, snapshot?: object | null): void {
      core
        ._p('REPLACE INTO legacy_duties (userId, owner, data, at) VALUES (?, ?, ?, ?)')
        .run(userId, owner, JSON.stringify(snapshot ?? {}), core.now());
    },

    delDuty(userId: string, owner: string): void {
      core._p('DELETE FROM legacy_duties WHERE userId = ? AND owner = ?').run(userId, owner);
    },

    /** What owners elsewhere entrusted to this user, newest first. */
    listDuties: (userId: string): Duty[] =>
      core
        ._p('SELECT owner, data, at FROM legacy_duties WHERE userId = ? ORDER BY at DESC, rowid DESC')
        .all(userId)
        .map((row) => ({
          ...readJson<object>(row.data, {}),
          owner: String(row.owner),
          at: num(row.at),
        })),
  };
};
