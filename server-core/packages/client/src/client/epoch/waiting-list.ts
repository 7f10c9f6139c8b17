/** Envelopes whose key has not arrived yet: saved with the state, so the homeserver may forget them. */
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { EkStore, PendingEnvelope } from '../types/state.ts';

const MAX = 1000;

/** Message ids are the sender's choice, and an edit carries the id of its message. */
const sameItem = (a: ReceivedEnvelope, b: ReceivedEnvelope): boolean =>
  a.msgId === b.msgId && a.from === b.from && Boolean(a.edit) === Boolean(b.edit);

export function addWaiting(ek: Pick<EkStore, 'pending'>, entry: PendingEnvelope): void {
  const known = ek.pending.find(({ env }) => sameItem(env, entry.env));
  if (!known) ek.pending = [...ek.pending, entry].slice(-MAX);
  // The last edit of a message is the one that counts.
  else if (entry.env.edit) known.env = entry.env;
}
