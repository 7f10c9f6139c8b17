/** Limits the pace of each caller: a bucket of tokens that fills up again with time. */
import { BoundedMap } from './bounded-map.ts';

export interface TokenBucketOptions {
  /** What a new caller may take at once, and what a bucket holds at most. */
  readonly size: number;
  /** How long an empty bucket takes to fill up. */
  readonly fillMs: number;
  /** The buckets kept. Beyond it the caller that was refilled longest ago starts anew. */
  readonly max?: number;
  readonly now?: () => number;
}

/** Gives the function that takes a token for a caller, or says that none is left. */
export function createTokenBuckets({ size, fillMs, max = 100_000, now = Date.now }: TokenBucketOptions) {
  // A bucket that is full again says no more than none.
  const buckets = new BoundedMap<string, { tokens: number; at: number }>({ max, ttlMs: fillMs, now });
  return (caller: string): boolean => {
    const time = now();
    const held = buckets.get(caller) ?? { tokens: size, at: time };
    const gained = (Math.max(0, time - held.at) / fillMs) * size;
    const tokens = Math.min(size, held.tokens + gained);
    const allowed = tokens >= 1;
    buckets.set(caller, { tokens: allowed ? tokens - 1 : tokens, at: time });
    return allowed;
  };
}
