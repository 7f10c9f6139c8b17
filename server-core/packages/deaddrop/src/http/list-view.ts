/** Shows strangers a few records at a time, so that nobody takes the whole list in one evening and blocks it. */
import { createTokenBuckets } from '@tarvesk/basics';

export interface ListRate {
  /** Requests that a new caller may send at once. */
  capacity?: number;
  refillPerSec?: number;
}

const MOST_CALLERS = 5000;

export const createListLimiter = ({ capacity = 20, refillPerSec = 0.5 }: ListRate = {}, now = Date.now) =>
  createTokenBuckets({ size: capacity, fillMs: (capacity / refillPerSec) * 1000, max: MOST_CALLERS, now });

/** So many items at random; the whole list in its own order when it is no longer. */
export function sampleSubset<Item>(list: readonly Item[], most: number): Item[] {
  const items = [...list];
  if (items.length <= most) return items;
  // Only the places that are shown are shuffled: the rest may be fifty thousand.
  for (let i = 0; i < most; i++) {
    const j = i + Math.floor(Math.random() * (items.length - i));
    [items[i], items[j]] = [items[j] as Item, items[i] as Item];
  }
  return items.slice(0, most);
}
