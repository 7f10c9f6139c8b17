/** Nodes and homeservers renew their signed records, and the newest record of each one counts. */
import { DAY_MS } from '@tarvesk/basics';

/**
 * Whether a record is dated more than a day ahead, by a wrong clock. Such a record is refused: until that day it would
 * replace every correct one.
 */
export const isFromFuture = ({ addedAt }: { addedAt: number }, now = Date.now()): boolean =>
  addedAt > now + DAY_MS;
