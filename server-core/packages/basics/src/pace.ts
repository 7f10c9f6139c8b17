/** Shares out what all together may do in a while: who comes new finds room, and what was refused counts for nothing. */
import { type Owner, OwnerTree } from './owner-tree.ts';

export interface PaceOptions {
  readonly most: number;
  readonly ms: number;
  readonly now?: () => number;
}

/** Says whether the owner may do it once more. */
export type Pace = (owner: Owner) => boolean;

export function createPace({ most, ms, now = Date.now }: PaceOptions): Pace {
  let done = new OwnerTree();
  let since = now();
  return (owner) => {
    if (Math.abs(now() - since) >= ms) {
      done = new OwnerTree();
      since = now();
    }
    if (done.roomFor(owner, most - done.weight) < 1) return false;
    done.add(owner, 1);
    return true;
  };
}
