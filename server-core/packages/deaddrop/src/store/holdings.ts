/** Packets that take up room together, and whose they are: whoever has most of it gives way to those who have little. */
import { type Owner, OwnerTree } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import type { HeldBlob } from './types.ts';

/** What the last run wrote down names no address, but numbers in its place. */
export const ownerOf = (from: string): Owner => (from.startsWith('#') ? from.split(' ') : networkOf(from));

/** The operator's own homeserver: its packets never give way. */
const OPERATOR: Owner = ['operator'];

export class Holdings {
  /** Oldest first. */
  readonly blobs = new Map<string, HeldBlob>();
  bytes = 0;
  /** What the smallest packet counts as. */
  readonly #least: number;
  #weights: OwnerTree | undefined;
  /** By whose they are. Among hundreds of thousands of others nobody's are looked for. */
  readonly #msgIds = new Map<string, Set<string>>();

  constructor(least = 0) {
    this.#least = least;
  }

  /** `sign` is 1 for a blob that comes, and -1 for one that goes. */
  change(msgId: string, blob: HeldBlob, sign: 1 | -1): void {
    this.bytes += sign * blob.size;
    if (sign === 1) this.blobs.set(msgId, blob);
    else this.blobs.delete(msgId);
    if (this.#weights) this.#weigh(this.#weights, msgId, blob, sign);
  }

  #weightOf = (size: number): number => Math.max(size, this.#least);

  #weigh(weights: OwnerTree, msgId: string, { from, size }: HeldBlob, sign: 1 | -1): void {
    const owner = from === undefined ? OPERATOR : ownerOf(from);
    if (owner !== OPERATOR) weights.add(owner, sign * this.#weightOf(size));
    const name = owner.join(' ');
    const msgIds = this.#msgIds.get(name) ?? new Set();
    if (sign === 1) this.#msgIds.set(name, msgIds.add(msgId));
    else if (msgIds.delete(msgId) && msgIds.size === 0) this.#msgIds.delete(name);
  }

  /** Made when it is asked for: most mailboxes never fill up, and there are hundreds of thousands. */
  #ownersWeights(): OwnerTree {
    if (this.#weights) return this.#weights;
    this.#weights = new OwnerTree();
    for (const [msgId, blob] of this.blobs) this.#weigh(this.#weights, msgId, blob, 1);
    return this.#weights;
  }

  /** The packets of whoever has most, oldest first; none when `from` would have as much with his new one. */
  givingWayTo(from: string | undefined, size: number): Iterable<string> {
    const owner = this.#ownersWeights().heavierThan(ownerOf(from ?? ''), this.#weightOf(size));
    return this.#msgIds.get(owner.join(' ')) ?? [];
  }

  /** Some of the oldest, in turns of those whose they are: whoever has left thousands hides nobody else's. */
  oldestInTurns(most: number): Set<string> {
    const weights = this.#ownersWeights();
    const had = new OwnerTree();
    const idsOf = (owner: Owner) => this.#msgIds.get(owner.join(' '));
    const isOpen = (owner: Owner) => had.weightOf(owner) < (idsOf(owner)?.size ?? Number.POSITIVE_INFINITY);
    const oldest = new Set(idsOf(OPERATOR)?.values().take(most));
    for (let n = 0; n < most; n++) {
      const owner = weights.lightest(had, isOpen) ?? [];
      const [next] = idsOf(owner)?.values().drop(had.weightOf(owner)) ?? [];
      if (next === undefined) break;
      oldest.add(next);
      had.add(owner, 1);
    }
    return oldest;
  }
}
