/** Periods of time that homeserver and client must know alike. */
import { DAY_MS, HOUR_MS } from '@tarvesk/basics';

/** How often the homeserver pings each live connection. It ends those on which nothing has come since the last ping. */
export const PING_EVERY_MS = 30_000;
/** How long after sending a message its author may edit it. */
export const EDIT_WINDOW_MS = 48 * HOUR_MS;
/** A device that was off for less than this hears of all deletions, and gets the keys of all that was written. */
export const LONGEST_OFF_MS = 180 * DAY_MS;
/** How far ahead the opening of a time-locked message may lie. */
export const LONGEST_LOCK_MS = 15 * 365 * DAY_MS;
