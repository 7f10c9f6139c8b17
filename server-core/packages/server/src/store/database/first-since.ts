/** Finds the first row of a user or room since a given time. */
import { num, type StoreCore } from './core.ts';

interface NumberedRows {
  readonly table: 'history' | 'channel_posts';
  /** `number` is the column with the row's number, `owner` the one with the user or room. */
  readonly number: 'seq' | 'rseq';
  readonly owner: 'userId' | 'roomId';
}

/**
 * Gives the lowest number from which on no row is older than `at`. Times grow with the numbers, so a binary search
 * finds it. To walk through all rows would hold up everybody.
 */
export function firstSince(
  core: StoreCore,
  { table, number, owner }: NumberedRows,
  ownerId: string,
  at: number,
  from = 1,
): number {
  const next = core._p(
    `SELECT ${number} AS number, at FROM ${table} WHERE ${owner} = ? AND ${number} >= ? ORDER BY ${number} LIMIT 1`,
  );
  const last = core._p(`SELECT max(${number}) AS number FROM ${table} WHERE ${owner} = ?`).get(ownerId);
  let low = from;
  for (let high = num(last?.number) + 1; low < high; ) {
    const middle = Math.floor((low + high) / 2);
    const row = next.get(ownerId, middle);
    if (row && num(row.at) < at) low = num(row.number) + 1;
    else high = middle;
  }
  return low;
}
