/** What remains of ended accounts, the duties of digital-legacy trustees, and the scans of the account clocks. */

import { num, readJson, type StoreCore, safePosition } from '../database/core.ts';
import { readWithin } from '../database/limits.ts';
import { DELETION_DUE, LEGACY } from '../database/record-fields.ts';
import { raw, sql } from '../database/sql.ts';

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
  /** The account's public root key. */
  pgpPublicKey?: unknown;
  [field: string]: unknown;
}

type Duty = Record<string, unknown> & { owner: string; at: number };

/** Older versions took in far more than a user's devices can read. */
const DUTIES_BYTES = 1024 * 1024;

export const afterlifeOps = (core: StoreCore) => {
  return {
    /** Whose requested deletion is due. */
    dueDeletions: (now: number): string[] =>
      core._texts`SELECT userId FROM accounts WHERE (${raw(DELETION_DUE)}) > 0 AND (${raw(DELETION_DUE)}) <= ${now}
        ORDER BY (${raw(DELETION_DUE)})`,

    /** Who has settled what becomes of the account. */
    legacyOwners: (): string[] => core._texts`SELECT userId FROM accounts WHERE (${raw(LEGACY)}) IS NOT NULL`,
    /** On whom they rely while they live. */
    trustees: (): { trustee: string; owner: string }[] =>
      core._all`SELECT json_extract(value, '$.userId') AS trustee, accounts.userId AS owner
        FROM accounts, json_each(accounts.data, '$.legacy.trustees')
        WHERE (${raw(LEGACY)}) IS NOT NULL AND json_extract(value, '$.status') = 'accepted'
          AND accounts.userId NOT IN (SELECT userId FROM tombstones)`.map(({ trustee, owner }) => ({
        trustee: String(trustee),
        owner: String(owner),
      })),

    getTombstone(userId?: string | null): Tombstone | null {
      const id = String(userId ?? '');
      const row = core._get`SELECT at, reason, state, data FROM tombstones WHERE userId = ${id}`;
      if (!row) return null;
      return {
        userId: id,
        at: num(row.at),
        reason: row.reason ? String(row.reason) : null,
        state: row.state ? String(row.state) : 'deleted',
        ...readJson<object>(row.data, {}),
      };
    },

    deletedSince: (at: number): string[] =>
      core._texts`SELECT userId FROM tombstones WHERE at >= ${at} AND coalesce(state, '') != 'memorial'`,

    /** Replaces an earlier record whole. */
    putTombstone(userId: string, fields: Partial<Tombstone> = {}): void {
      const { userId: _, at, reason, state, ...others } = fields;
      core._run`REPLACE INTO tombstones (userId, at, reason, state, data)
        VALUES (${userId}, ${safePosition(at) || core.now()}, ${reason || 'self'}, ${state || 'deleted'},
        ${JSON.stringify(others)})`;
    },

    putDuty(userId: string, owner: string, snapshot: object): void {
      core._run`REPLACE INTO legacy_duties (userId, owner, data, at)
        VALUES (${userId}, ${owner}, ${JSON.stringify(snapshot)}, ${core.now()})`;
    },

    delDuty(userId: string, owner: string): void {
      core._run`DELETE FROM legacy_duties WHERE userId = ${userId} AND owner = ${owner}`;
    },

    /** What owners entrusted to this user, newest first. */
    listDuties: (userId: string): Duty[] =>
      readWithin(
        core,
        sql`SELECT owner, data, at FROM legacy_duties WHERE userId = ${userId} ORDER BY at DESC, rowid DESC`,
        DUTIES_BYTES,
        ({ data }) => String(data).length,
        (row) => ({ ...readJson<object>(row.data, {}), owner: String(row.owner), at: num(row.at) }),
      ),
  };
};
