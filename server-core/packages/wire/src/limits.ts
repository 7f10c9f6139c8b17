/** The most that homeservers take. Clients send no more. */

/** The most characters of a sealed object that only the user's own devices read, such as keys and settings. */
export const MAX_OWN_COPY = 4 * 1024 * 1024;
/** The most characters of a sealed message in a room, or to somebody who has never written to its author. */
export const MAX_SEALED = 2 * 1024 * 1024;
/** The most characters of a room's key, sealed for one reader. */
export const MAX_WRAPPED_KEY = 16 * 1024;
/** The most keys that are kept of a room or section, far more than any has had. Devices take a moment to open each. */
export const MAX_EPOCHS = 10_000;
/** The most characters of a message in the archive. */
export const MAX_ARCHIVED = 256 * 1024;

/** The most users in one request for their state. */
export const MAX_PEER_STATES = 300;
/** The most posts in one request for the number of their comments. */
export const MAX_THREADS = 500;
/** The most comments that move with their post. */
export const MAX_MOVED_COMMENTS = 5000;
/**
 * The most chunks that a device can list when it has all others deleted from the drive. A longer list is refused and
 * not cut: otherwise chunks that are still needed would go.
 */
export const MAX_KEPT_CHUNKS = 200_000;
