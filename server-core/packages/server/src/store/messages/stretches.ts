/**
 * Divides a user's history into ranges. A chat may lie behind a million messages of others, and reading them all at
 * once would hold up everybody.
 */
import type { StoreCore } from '../database/core.ts';
import { raw } from '../database/sql.ts';

/** The first range is short, since most chats that are opened have new messages. */
const [FIRST_ROWS, ROWS] = [1000, 10_000];

/** Gives the first and last number of each range, going from `position` to older or newer messages. */
export function* stretches(
  core: StoreCore,
  userId: string,
  side: '<' | '>',
  position: number,
): Generator<[low: number, high: number]> {
  const order = raw(side === '<' ? 'DESC' : 'ASC');
  for (let [from, rows] = [position, FIRST_ROWS]; ; rows = ROWS) {
    const end = core._number`SELECT seq FROM history INDEXED BY idx_hist_chats
      WHERE userId = ${userId} AND seq ${raw(side)} ${from} ORDER BY seq ${order} LIMIT 1 OFFSET ${rows} + 0`;
    yield side === '<' ? [end, from - 1] : [from + 1, end || Number.MAX_SAFE_INTEGER];
    if (!end) return;
    from = end;
  }
}
