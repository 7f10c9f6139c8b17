/** How long a client waits here for the homeserver of somebody it asks about. */
export const HOME_TIMEOUT_MS = 10_000;
