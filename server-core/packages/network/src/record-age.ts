/** Of the records that one node or server made of itself, the youngest counts. */
import { DAY_MS } from '@tarvesk/basics';

/**
 * Whether a record comes from a clock that was far ahead. It would win over all true ones until its day comes, so
 * nobody keeps it.
 */
export const isFromFuture = ({ addedAt }: { addedAt: number }, now = Date.now()): boolean =>
  addedAt > now + DAY_MS;
