/** Envelopes whose key has not arrived yet: saved with the state, so the homeserver may forget them. */
import { excessOf } from '../state/excess.ts';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { EkStore, PendingEnvelope } from '../types/state.ts';

export const WAITING_MAX = 1000;
/** Of them. To find out who has most takes a while, and a stranger may send thousands: so some more go at once. */
const KEPT = 0.95;
/** What one place holds: the host writes all of them with each state that it saves. */
const PLACE_CHARS = 8 * 1024;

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

const places = new WeakMap<ReceivedEnvelope, number>();

/** A long one takes several. */
function placesOf({ env }: PendingEnvelope): number {
  const taken = places.get(env) ?? Math.ceil(JSON.stringify(env).length / PLACE_CHARS);
  places.set(env, taken);
  return taken;
}

export const placesTaken = (entries: readonly PendingEnvelope[]): number =>
  entries.reduce((sum, entry) => sum + placesOf(entry), 0);

const excess = (c: Client, entries: readonly PendingEnvelope[], max: number): PendingEnvelope[] =>
  excessOf(c, entries, max, ({ env }) => env.from, placesOf);

export const firstToGo = (c: Client, entries: readonly PendingEnvelope[]): PendingEnvelope | undefined =>
  excess(c, entries, placesTaken(entries) - 1)[0];

/** Takes out what is too much. */
export function takeExcess(c: Client): PendingEnvelope[] {
  const { ek } = c;
  if (placesTaken(ek.pending) <= WAITING_MAX) return [];
  const gone = new Set(excess(c, ek.pending, WAITING_MAX * KEPT));
  ek.pending = ek.pending.filter((entry) => !gone.has(entry));
  return [...gone];
}
