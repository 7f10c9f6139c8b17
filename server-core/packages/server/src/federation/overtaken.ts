/**
 * What lay on dead-drop nodes while newer things came straight. Whoever takes in the state of something, and not a single
 * event, asks here first: the old state would stay otherwise.
 */
import { BoundedMap } from '@tarvesk/basics';
import type { Sent } from './types.ts';

const MAX_KEPT = 50_000;
/** No packet lies on the nodes for longer. */
const KEPT_MS = 8 * 86_400_000;

/** Notes that `subject` has been told of, unless something newer has been told already. Both times are of its home's clock. */
export type IsOvertaken = (subject: string, sent: Sent | null) => boolean;

export function createOvertaken(now: () => number): IsOvertaken {
  const told = new BoundedMap<string, number>({ max: MAX_KEPT, ttlMs: KEPT_MS, now });
  return (subject, sent) => {
    if (!sent) return false;
    // What comes straight counts whatever its stamp says: the clock may have been set back.
    if (sent.isLate && sent.at < (told.get(subject) ?? 0)) return true;
    told.set(subject, sent.at);
    return false;
  };
}
