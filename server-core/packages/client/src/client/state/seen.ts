/** Seen envelopes in two tiers: known in memory once decoded, durable only after the host has stored the text. */

import type { Client } from '../types/client.ts';
import type { SeenEnvelopes, SeenFields } from './types.ts';

export const SEEN_MAX = 3000;

/** States saved before the key named the sender hold this form. */
const oldKey = ({ msgId, fromDevice, toDevice }: SeenFields): string =>
  `${msgId}|${fromDevice ?? ''}|${toDevice ?? ''}`;

/** Names the sender, so that nobody can use up another's message id. */
const seenKey = (envelope: SeenFields): string | null =>
  envelope.msgId ? `${oldKey(envelope)}|${envelope.from ?? ''}` : null;

type Needs = Pick<Client, 'seen' | '_seenSet' | 'delivery'>;
type SeenApi = Pick<SeenEnvelopes, 'seenKey' | 'isSeen' | 'markSeen' | 'promoteSeen'>;

export const seenEnvelopes = (c: Needs): SeenApi => ({
  seenKey: seenKey,

  isSeen(envelope) {
    const key = seenKey(envelope);
    return key !== null && (c._seenSet.has(key) || c._seenSet.has(oldKey(envelope)));
  },

  markSeen(envelope) {
    const key = seenKey(envelope);
    if (!key || c._seenSet.has(key)) return;
    c._seenSet.add(key);
    c.delivery.commits.batch().seenPend.push(key);
  },

  promoteSeen(keys) {
    const durable = new Set(c.seen);
    for (const key of keys) durable.add(key);
    const all = [...durable];
    for (const key of all.slice(0, -SEEN_MAX)) c._seenSet.delete(key);
    c.seen = all.slice(-SEEN_MAX);
  },
});
