/** How much homeservers take: a client offers no more. */

/** Characters of what only the user's own devices read, sealed: keys and settings. */
export const MAX_OWN_COPY = 4 * 1024 * 1024;
/** Of a sealed text in a room, or for somebody who has never written to its author. */
export const MAX_SEALED = 2 * 1024 * 1024;
/** Of a room's key, sealed for one reader. */
export const MAX_WRAPPED_KEY = 16 * 1024;
/** Of a room or section: far more than one has had. Opening each takes a device a moment. */
export const MAX_EPOCHS = 10_000;
/** Of a message in the archive. */
export const MAX_ARCHIVED = 256 * 1024;

/** Users in one question for their state. */
export const MAX_PEER_STATES = 300;
/** Posts in one question for the number of their comments. */
export const MAX_THREADS = 500;
/** Comments that move with their post. */
export const MAX_MOVED_COMMENTS = 5000;
/** Chunks that stay when all others are given back: what is cut off would be erased. */
export const MAX_KEPT_CHUNKS = 200_000;
