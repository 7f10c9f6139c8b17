/**
 * Limits how often all callers together may do something in a while. A newcomer always finds room, and refused tries don't
 * count.
 */
import { type Owner, OwnerTree } from './owner-tree.ts';

export interface PaceOptions {
  /**
   * How often it may be done in `ms`. Some thirty callers can use this up, and then as much again is left for those who have
   * done little.
   */
  readonly most: number;
  readonly ms: number;
  readonly now?: () => number;
}

/** Whether the owner may do it now. The answer yes counts as done `times` times; with 0 it only tells. */
export type Pace = (owner: Owner, times?: number) => boolean;

export function createPace({ most, ms, now = Date.now }: PaceOptions): Pace {
  let done = new OwnerTree();
  let since = now();
  return (owner, times = 1) => {
    if (Math.abs(now() - since) >= ms) {
      done = new OwnerTree();
      since = now();
    }
    const isLight = done.weightOf(owner.slice(0, 1)) < most / 4 / (done.names + 1);
    if (done.roomFor(owner, most - done.weight) < 1 && !(isLight && done.weight < 2 * most)) return false;
    if (times > 0) done.add(owner, times);
    return true;
  };
}
