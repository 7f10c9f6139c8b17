/** How much homeservers take: a client offers no more. In characters. */

/** Of what only the user's own devices read, sealed: keys and settings. */
export const MAX_OWN_COPY = 4 * 1024 * 1024;
/** Of a room's key, sealed for one reader. */
export const MAX_WRAPPED_KEY = 16 * 1024;
