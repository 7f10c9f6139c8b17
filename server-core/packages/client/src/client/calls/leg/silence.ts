/** When a leg that hears nothing any more should replace its connections. */

/** After a change of network the old connections are dead and never close. A muted peer is silent too, so ever more rarely. */
const PAUSES_MS = [4000, 8000, 16_000, 30_000] as const;

export interface SilenceWatch {
  heard(now: number): void;
  /** True when it is time; before anything was heard there is nothing to miss. */
  isTooLong(now: number): boolean;
}

export function silenceWatch(): SilenceWatch {
  let since: number | null = null;
  let renewals = 0;

  return {
    heard(now) {
      since = now;
      renewals = 0;
    },
    isTooLong(now) {
      const pause = PAUSES_MS[renewals] ?? 30_000;
      if (since === null || now - since < pause) return false;
      since = now;
      renewals++;
      return true;
    },
  };
}
