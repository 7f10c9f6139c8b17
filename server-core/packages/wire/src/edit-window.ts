/** How long after it was sent an author may edit what he has written. */
export const EDIT_WINDOW_MS = 48 * 3_600_000;
