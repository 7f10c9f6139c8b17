/**
 * Notices news that lay on dead-drop nodes while newer news came straight. Code that keeps the state of something,
 * such as a room's settings, asks here first: else the old state would stay.
 */
import { BoundedMap } from '@tarvesk/basics';
import type { Sent } from './types.ts';

const MAX_KEPT = 50_000;
/** No packet lies on the nodes for longer. */
const KEPT_MS = 8 * 86_400_000;

/**
 * Whether newer news of `subject` has come before. If not, this one is noted. Both times are from the clock of the
 * homeserver that sends it.
 */
export type IsOvertaken = (subject: string, sent: Sent | null) => boolean;

export function createOvertaken(now: () => number): IsOvertaken {
  const told = new BoundedMap<string, number>({ max: MAX_KEPT, ttlMs: KEPT_MS, now });
  return (subject, sent) => {
    if (!sent) return false;
    // News that comes straight always counts. Its time may be earlier when that homeserver's clock was set back.
    if (sent.isLate && sent.at < (told.get(subject) ?? 0)) return true;
    told.set(subject, sent.at);
    return false;
  };
}
