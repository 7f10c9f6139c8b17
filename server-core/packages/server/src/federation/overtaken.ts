/**
 * Recognises news that was overtaken: it lay on dead-drop nodes while newer news came directly. Code that keeps a
 * state, such as a room's settings, asks here first, or the old state would replace the new one.
 */
import { BoundedMap } from '@tarvesk/basics';
import type { Sent } from './types.ts';

const MAX_KEPT = 50_000;
/** How long the date of the newest news is kept. No packet stays on dead-drop nodes for longer. */
const KEPT_MS = 8 * 86_400_000;

/**
 * Whether newer news about `subject` has come before. If not, the date of this news is noted. Both dates are from the
 * clock of the homeserver that sends the news.
 */
export type IsOvertaken = (subject: string, sent: Sent | null) => boolean;

export function createOvertaken(now: () => number): IsOvertaken {
  const told = new BoundedMap<string, number>({ max: MAX_KEPT, ttlMs: KEPT_MS, now });
  return (subject, sent) => {
    if (!sent) return false;
    // News that comes directly always counts, even if its date is earlier: the other homeserver's clock may have been
    // set back.
    if (sent.isLate && sent.at < (told.get(subject) ?? 0)) return true;
    told.set(subject, sent.at);
    return false;
  };
}
