/** Packets that share a limited room, by sender. When it is full, the sender who has most of it loses packets first. */
import { type Owner, OwnerTree } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import type { HeldBlob } from './types.ts';

/** A packet's owner, from its sender's address. Packets from before a restart have numbers in place of the address. */
export const ownerOf = (from: string): Owner => (from.startsWith('#') ? from.split(' ') : networkOf(from));

/** The operator's own homeserver: its packets never give way. */
const OPERATOR: Owner = ['operator'];

export class Holdings {
  /** The packets, oldest first. */
  readonly blobs = new Map<string, HeldBlob>();
  bytes = 0;
  /** The least that a packet counts for, in bytes. Even a tiny one takes up a place. */
  readonly #least: number;
  #weights: OwnerTree | undefined;
  /** The packets of each owner, found without a search among hundreds of thousands. */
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

  /** How much each owner holds. It is added up only when needed: most mailboxes never fill up. */
  #ownersWeights(): OwnerTree {
    if (this.#weights) return this.#weights;
    this.#weights = new OwnerTree();
    for (const [msgId, blob] of this.blobs) this.#weigh(this.#weights, msgId, blob, 1);
    return this.#weights;
  }

  /** The packets of the sender who has most, oldest first. None when `from` would have as much with his new packet. */
  givingWayTo(from: string | undefined, size: number): Iterable<string> {
    const owner = this.#ownersWeights().heavierThan(ownerOf(from ?? ''), this.#weightOf(size));
    return this.#msgIds.get(owner.join(' ')) ?? [];
  }

  /** Some of the oldest packets, from each sender in turn: a sender of thousands then hides nobody else's. */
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
