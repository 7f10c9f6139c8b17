/** Spans of time that start with an action. A clock that was put back must not stretch one over years. */

export const isRecent = (at: number, spanMs: number, now = Date.now()): boolean =>
  Math.abs(now - at) < spanMs;

/**
 * At most one action for each key in a span: true when it may run now, which is then remembered. Keys may come from
 * outside by the thousand: old ones are dropped, and stand first, as a map has one span.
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
