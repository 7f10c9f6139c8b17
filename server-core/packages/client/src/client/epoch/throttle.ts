/** At most one action for each key in a span of time. */
const PRUNE_ABOVE = 500;

/** True when the action may run now, which is then remembered. Keys may come from outside: old ones are dropped. */
export function mayRun(lastRuns: Map<string, number>, key: string, everyMs: number, now: number): boolean {
  const recent = (at: number | undefined): boolean => at !== undefined && Math.abs(now - at) < everyMs;
  if (recent(lastRuns.get(key))) return false;
  if (lastRuns.size > PRUNE_ABOVE) for (const [old, at] of lastRuns) if (!recent(at)) lastRuns.delete(old);
  lastRuns.set(key, now);
  return true;
}
