/** Envelopes whose key has not arrived yet: saved with the state, so the homeserver may forget them. */
import { excessOf, PLACES, placesOf } from '../state/excess.ts';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { EkStore, PendingEnvelope } from '../types/state.ts';

/** Of the places, where strangers' texts fill them all: fewer would be gone through with each new one. */
const KEPT = 0.9;

type Waiting = Pick<EkStore, 'pending'>;

/** Nothing but a key, or the word whose key it is, can open the envelope. */
export const lacksKey = ({ _ek }: ClientEvent, { ek, kind }: ReceivedEnvelope): boolean =>
  Boolean(_ek || ek || kind === 'ek-share');

/** Only rows of the feed have a position. A row that was edited before this device read it is still a message. */
export const isEditOnly = ({ env, seq }: PendingEnvelope): boolean => Boolean(env.edit) && !seq;

/** Message ids are the sender's choice, and an edit carries the id of its message. */
const sameItem = (a: ReceivedEnvelope, b: ReceivedEnvelope): boolean =>
  a.msgId === b.msgId && a.from === b.from && Boolean(a.edit) === Boolean(b.edit);

export function addWaiting(ek: Waiting, entry: PendingEnvelope): void {
  const known = ek.pending.find(({ env }) => sameItem(env, entry.env));
  if (!known) ek.pending.push(entry);
  // The last edit of a message is the one that counts.
  else if (entry.env.edit) Object.assign(known, { env: entry.env, seq: Math.max(known.seq, entry.seq) });
}

const weightOf = ({ env }: PendingEnvelope): number => placesOf(env);

export const placesTaken = (entries: readonly PendingEnvelope[]): number =>
  entries.reduce((sum, entry) => sum + weightOf(entry), 0);

const excess = (c: Client, entries: readonly PendingEnvelope[], max: number): PendingEnvelope[] =>
  excessOf(c, entries, max, ({ env }) => env.from, weightOf);

export const firstToGo = (c: Client, entries: readonly PendingEnvelope[]): PendingEnvelope | undefined =>
  excess(c, entries, placesTaken(entries) - 1)[0];

/** Takes out what is too much. */
export function takeExcess(c: Client): PendingEnvelope[] {
  const { ek } = c;
  if (placesTaken(ek.pending) <= PLACES) return [];
  const gone = new Set(excess(c, ek.pending, PLACES * KEPT));
  ek.pending = ek.pending.filter((entry) => !gone.has(entry));
  return [...gone];
}
