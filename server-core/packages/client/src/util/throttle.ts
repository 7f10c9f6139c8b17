/**
 * Tells whether something was done lately. A time far in the future doesn't count: once a clock is put back, it would
 * keep the answer the same for years.
 */

export const isRecent = (at: number, spanMs: number, now = Date.now()): boolean =>
  Math.abs(now - at) < spanMs;

/**
 * Whether the action of a key may run now, at most once in a span of time. If so, the map notes the time. Old keys are
 * dropped from its start, so all keys of a map need the same span.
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
