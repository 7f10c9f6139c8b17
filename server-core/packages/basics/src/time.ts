export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

/** No clock that is right shows less. */
export const EARLIEST_NOW = Date.UTC(2026, 6);

/** Until then programs are served that were released before 2027. Whatever is there for their sake alone ends with it. */
export const OLD_RELEASES_UNTIL = Date.UTC(2027, 6, 1);
