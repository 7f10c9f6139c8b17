/** Seen envelopes in two tiers: known in memory once decoded, durable only after the host has stored the text. */
import { keepNewest } from '../../util/newest.ts';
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

export function seenEnvelopes(c: Client): SeenEnvelopes {
  const unstored = new Set<string>();
  const has = (key: string): boolean => unstored.has(key) || c.seen.has(key);

  return {
    seenKey,

    isSeen(envelope) {
      const key = seenKey(envelope);
      return key !== null && [key, ...oldKeys(envelope)].some(has);
    },

    markSeen(envelope) {
      const key = seenKey(envelope);
      if (!key || has(key)) return;
      unstored.add(key);
      c.delivery.commits.batch().stored.push(() => {
        unstored.delete(key);
        keepNewest(c.seen.add(key), SEEN_MAX);
        return () => {
          c.seen.delete(key);
          unstored.add(key);
        };
      });
    },
  };
}
