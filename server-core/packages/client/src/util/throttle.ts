/**
 * Tells whether something was done lately. A time far in the future doesn't count, else the answer would stay the same for years
 * after a clock was put back.
 */

export const isRecent = (at: number, spanMs: number, now = Date.now()): boolean =>
  Math.abs(now - at) < spanMs;

/**
 * Allows one action for each key in a span of time. True: it may run now, which the map remembers. Old keys are dropped from the
 * start of the map, so all its keys need the same span.
 */
export function mayRun(
  lastRuns: Map<string, number>,
  key: string,
  everyMs: number,
  now = Date.now(),
): boolean {
  if (isRecent(lastRuns.get(key) ?? Number.NEGATIVE_INFINITY, everyMs, now)) return false;
  for (const [old, at] of lastRuns) {
    if (isRecent(at, everyMs, now)) break;
    lastRuns.delete(old);
  }
  lastRuns.set(key, now);
  return true;
}
