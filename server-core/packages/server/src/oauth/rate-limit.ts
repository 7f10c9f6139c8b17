/** Counts calls by key, the refused ones too: who goes on trying stays shut out. */
import { BoundedMap } from '@tarvesk/basics';

const WINDOW_MS = 60_000;
const MAX_KEYS = 100_000;

/** Whether more than `n` calls of this key fell into the last minute, this one included. */
export type Limited = (key: string, n: number) => boolean;

export function createRateLimit(now: () => number): Limited {
  const calls = new BoundedMap<string, number[]>({ max: MAX_KEYS, ttlMs: WINDOW_MS, now });
  return (key, n) => {
    const recent = (calls.get(key) ?? []).filter((at) => now() - at <= WINDOW_MS);
    recent.push(now());
    // More of them would not change any answer.
    calls.set(key, recent.slice(-(n + 1)));
    return recent.length > n;
  };
}
