/** Keeps envelopes whose key has not come yet. They are saved with the state, so the homeserver may forget them. */
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PendingEnvelope } from '../types/state.ts';

/** Whether only an epoch key, or the sender's device key, can open the envelope. */
export const lacksKey = ({ _ek }: ClientEvent, { ek, kind }: ReceivedEnvelope): boolean =>
  Boolean(_ek || ek || kind === 'ek-share');

/**
 * Whether the envelope is only an edit. A message that was edited before this device read it has a place in the feed,
 * and counts as the message itself.
 */
export const isEditOnly = ({ env, seq }: PendingEnvelope): boolean => Boolean(env.edit) && !seq;

/** What tells waiting messages apart: two senders may choose the same id, and an edit has the id of its message. */
type Item = Pick<ClientEvent, 'from' | 'msgId'> & { edit?: boolean };

const nameOf = ({ from, msgId, edit = false }: Item): string => `${from}|${edit}|${msgId}`;

export class WaitingList {
  /** By sender and message, the oldest first. */
  readonly #entries = new Map<string, PendingEnvelope>();

  get size(): number {
    return this.#entries.size;
  }

  [Symbol.iterator](): Iterator<PendingEnvelope> {
    return this.#entries.values();
  }

  of(sender: string): PendingEnvelope[] {
    return [...this].filter(({ env }) => env.from === sender);
  }

  find(item: Item): PendingEnvelope | undefined {
    return this.#entries.get(nameOf(item));
  }

  add(entry: PendingEnvelope): void {
    const { env, seq } = entry;
    const known = this.find(env);
    // The inbox may bring an older copy of a message after the live link has brought a newer one.
    if (known && seq && seq < known.seq) return;
    // The latest copy replaces an earlier one: it may have been edited, or sealed under a key that this device can get.
    this.#entries.set(nameOf(env), { ...entry, ...known, env, seq: Math.max(known?.seq ?? 0, seq) });
  }

  /** Takes the entry off the list. False when it was gone already. */
  take(entry: PendingEnvelope): boolean {
    return this.find(entry.env) === entry && this.#entries.delete(nameOf(entry.env));
  }

  /** The entry to give up first: the oldest message. Envelopes that bring keys go last, since they open messages. */
  firstToGo(): PendingEnvelope | undefined {
    const all = [...this];
    return all.find(({ env }) => env.kind !== 'ek-share') ?? all[0];
  }
}
