/** Keeps envelopes whose key has not come yet, by sender. They are saved with the state, so the homeserver may forget them. */
import { OwnerTree } from '@tarvesk/basics';
import { ownerOf } from '../net/other-homes.ts';
import { OF_STRANGERS, PLACES, placesOf } from '../state/excess.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PendingEnvelope } from '../types/state.ts';

/** Whether a message waits for its key, or for the answer whose key it is: nothing else can open it. */
export const lacksKey = ({ _ek }: ClientEvent, { ek, kind }: ReceivedEnvelope): boolean =>
  Boolean(_ek || ek || kind === 'ek-share');

/**
 * Whether the envelope is only an edit. One that has a place in the feed is the message itself, which was edited before this
 * device read it.
 */
export const isEditOnly = ({ env, seq }: PendingEnvelope): boolean => Boolean(env.edit) && !seq;

/** Names a waiting message: senders choose the ids, and an edit bears that of its message. */
type Item = Pick<ClientEvent, 'from' | 'msgId'> & { edit?: boolean };

const nameOf = ({ msgId, edit = false }: Item): string => `${edit}|${msgId}`;

export class WaitingList {
  readonly #bySender = new Map<string, Map<string, PendingEnvelope>>();
  readonly #strangers = new OwnerTree();
  /** Senders who turned out to be no strangers when too much waited. They stay here until nothing of theirs waits. */
  readonly #friends = new OwnerTree();

  /** How much room the messages take in the saved state. */
  get places(): number {
    return this.#strangers.weight + this.#friends.weight;
  }

  *[Symbol.iterator](): Generator<PendingEnvelope> {
    for (const own of this.#bySender.values()) yield* own.values();
  }

  senders(): Iterable<string> {
    return this.#bySender.keys();
  }

  /** A copy: the caller may take messages from the list meanwhile. */
  of(sender: string): PendingEnvelope[] {
    return [...(this.#bySender.get(sender)?.values() ?? [])];
  }

  has(sender: string): boolean {
    return this.#bySender.has(sender);
  }

  find(item: Item): PendingEnvelope | undefined {
    return this.#bySender.get(item.from ?? '')?.get(nameOf(item));
  }

  add(entry: PendingEnvelope): void {
    const { env, seq } = entry;
    const known = this.find(env);
    // The inbox may bring an older copy, which the live link has overtaken.
    if (known && seq && seq < known.seq) return;
    const own = this.#bySender.get(env.from) ?? new Map<string, PendingEnvelope>();
    this.#bySender.set(env.from, own);
    // The last copy takes the place of the first: it may have new words, or a key that the user's new devices get.
    own.set(nameOf(env), { ...entry, ...known, env, seq: Math.max(known?.seq ?? 0, seq) });
    this.#treeOf(env.from).add(ownerOf(env.from), placesOf(env) - (known ? placesOf(known.env) : 0));
  }

  /** False when it is gone already. */
  take(entry: PendingEnvelope): boolean {
    const { env } = entry;
    const own = this.#bySender.get(env.from);
    if (this.find(env) !== entry || !own?.delete(nameOf(env))) return false;
    if (own.size === 0) this.#bySender.delete(env.from);
    this.#treeOf(env.from).add(ownerOf(env.from), -placesOf(env));
    return true;
  }

  /** The oldest message of the sender who takes most room. Strangers come first, as long as they have more than their part. */
  firstToGo(strangers: ReadonlySet<string>): PendingEnvelope | undefined {
    while (this.#strangers.weight > PLACES * OF_STRANGERS) {
      const owner = this.#strangers.heaviest();
      const user = owner.at(-1) ?? '';
      if (strangers.has(user)) return this.#oldestOf(user);
      const weight = this.#strangers.weightOf(owner);
      this.#strangers.add(owner, -weight);
      this.#friends.add(owner, weight);
    }
    return this.#oldestOf(this.#friends.heaviest().at(-1) ?? '');
  }

  /** Keys that the sender has shared go last: they are small, and open all the others. */
  #oldestOf(user: string): PendingEnvelope | undefined {
    const own = this.of(user);
    return own.find(({ env }) => env.kind !== 'ek-share') ?? own[0];
  }

  #treeOf(user: string): OwnerTree {
    return this.#friends.weightOf(ownerOf(user)) > 0 ? this.#friends : this.#strangers;
  }
}
