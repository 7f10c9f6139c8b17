/** Decides when a leg that hears nothing replaces its connections. */

/** How long the first connections may bring nothing. After a change of network they are dead, but never close. */
const FIRST_PAUSE_MS = 4000;
/**
 * How long later connections may bring nothing. It is longer, since the phone may still be ringing, or the peer's
 * client send nothing when muted.
 */
const PAUSE_MS = 8000;

export interface SilenceWatch {
  heard(now: number): void;
  /** True when the connections should be replaced now. */
  isTooLong(now: number): boolean;
}

export function silenceWatch(began: number): SilenceWatch {
  let since = began;
  let pause = FIRST_PAUSE_MS;

  return {
    heard(now) {
      since = now;
      pause = FIRST_PAUSE_MS;
    },
    isTooLong(now) {
      if (now - since < pause) return false;
      since = now;
      pause = PAUSE_MS;
      return true;
    },
  };
}
