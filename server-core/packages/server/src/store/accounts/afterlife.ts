/** What is left of ended accounts, what trustees of a digital legacy were told, and which accounts are due to end. */

import { num, readJson, type StoreCore, safePosition } from '../database/core.ts';
import { readWithin } from '../database/limits.ts';
import { DELETION_DUE, LEGACY } from '../database/record-fields.ts';
import { raw, sql } from '../database/sql.ts';

/** The record of an account that was deleted or has become a memorial. It is never deleted. */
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

/** The most that a trustee's devices read about digital legacies. Older releases stored far more. */
const DUTIES_BYTES = 1024 * 1024;

export const afterlifeOps = (core: StoreCore) => {
  return {
    /** The users whose accounts are to be deleted by now. */
    dueDeletions: (now: number): string[] =>
      core._texts`SELECT userId FROM accounts WHERE (${raw(DELETION_DUE)}) > 0 AND (${raw(DELETION_DUE)}) <= ${now}
        ORDER BY (${raw(DELETION_DUE)})`,

    /** The users who have set up a digital legacy. */
    legacyOwners: (): string[] => core._texts`SELECT userId FROM accounts WHERE (${raw(LEGACY)}) IS NOT NULL`,
    /** Each trustee who has accepted, with the owner of the digital legacy. Owners with ended accounts are left out. */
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

    /** Stores the record of an ended account. An earlier record is replaced as a whole. */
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
