/** Envelopes whose key has not arrived yet: saved with the state, so the homeserver may forget them. */
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { EkStore, PendingEnvelope } from '../types/state.ts';

export const WAITING_MAX = 1000;

type Waiting = Pick<EkStore, 'pending'>;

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

/** Takes out what is too much: the oldest of whoever has most, so that no sender crowds out the others. */
export function takeExcess(ek: Waiting): PendingEnvelope[] {
  const excess: PendingEnvelope[] = [];
  while (ek.pending.length > WAITING_MAX) {
    const bySender = Map.groupBy(ek.pending, ({ env }) => env.from);
    const [oldest] = [...bySender.values()].reduce((most, own) => (own.length > most.length ? own : most));
    if (!oldest) break;
    ek.pending.splice(ek.pending.indexOf(oldest), 1);
    excess.push(oldest);
  }
  return excess;
}
