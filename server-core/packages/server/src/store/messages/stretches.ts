/** A user's stored copies, so many at a time: a chat may lie behind a million others, and nobody waits for such a walk. */
import type { StoreCore } from '../database/core.ts';
import { raw } from '../database/sql.ts';

/** Most chats that are opened are among the newest. */
const [FIRST_ROWS, ROWS] = [1000, 10_000];

/** The first and the last position of each stretch, from `position` on towards older or newer copies. */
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
