/** Times that homeserver and client measure alike. */
import { DAY_MS, HOUR_MS } from '@tarvesk/basics';

/** How long after it was sent an author may edit what he has written. */
export const EDIT_WINDOW_MS = 48 * HOUR_MS;
/** A device that was off for less hears of all that was deleted meanwhile, and gets the keys of what was written. */
export const LONGEST_OFF_MS = 180 * DAY_MS;
/** How far ahead a message may be locked. */
export const LONGEST_LOCK_MS = 15 * 365 * DAY_MS;
