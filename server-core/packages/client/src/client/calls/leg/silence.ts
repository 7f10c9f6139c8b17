/** When a leg that hears nothing any more should replace its connections. */

/** After a change of network the old connections are dead and never close. */
const FIRST_PAUSE_MS = 4000;
/** While the phone rings, or the peer's client sends no signs of life, silence is no proof: then it costs less. */
const PAUSE_MS = 8000;

export interface SilenceWatch {
  heard(now: number): void;
  /** True when it is time. */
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
