/** Shares out what all together may do in a while: who comes new finds room, and what was refused counts for nothing. */
import { type Owner, OwnerTree } from './owner-tree.ts';

export interface PaceOptions {
  /** Some thirty names can use it up: as much again is for whoever has done little. */
  readonly most: number;
  readonly ms: number;
  readonly now?: () => number;
}

/** Says whether the owner may do it once more, and counts that; with 0 for `times` it only says so. */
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
