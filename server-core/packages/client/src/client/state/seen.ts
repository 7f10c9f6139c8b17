/** Seen envelopes in two tiers: known in memory once decoded, durable only after the host has stored the text. */

import type { Client } from '../types/client.ts';
import type { SeenEnvelopes, SeenFields } from './types.ts';

export const SEEN_MAX = 3000;

/** Names the sender, so that nobody can use up another's message id; devices are whatever the homeserver says. */
const seenKey = ({ msgId, from }: SeenFields): string | null => (msgId ? `${msgId}|||${from ?? ''}` : null);

/** States of earlier versions hold these forms. */
function oldKeys({ msgId, from, fromDevice, toDevice }: SeenFields): string[] {
  const key = `${msgId}|${fromDevice ?? ''}|${toDevice ?? ''}`;
  return [key, `${key}|${from ?? ''}`];
}

export const seenEnvelopes = (c: Client): SeenEnvelopes => ({
  seenKey,

  isSeen(envelope) {
    const key = seenKey(envelope);
    return key !== null && [key, ...oldKeys(envelope)].some((known) => c._seenSet.has(known));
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
