/** Seen envelopes in two tiers: known in memory once decoded, durable only after the host has stored the text. */
import type { Client } from '../types/client.ts';
import type { SeenEnvelopes, SeenFields } from './types.ts';

export const SEEN_MAX = 3000;

const MARK = '|||';

/** Names the sender, so that nobody can use up another's message id; devices are whatever the homeserver says. */
const seenKey = ({ msgId, from }: SeenFields): string | null =>
  msgId ? `${msgId}${MARK}${from ?? ''}` : null;

/** States of earlier versions hold these forms. */
function oldKeys({ msgId, from, fromDevice, toDevice }: SeenFields): string[] {
  const key = `${msgId}|${fromDevice ?? ''}|${toDevice ?? ''}`;
  return [key, `${key}|${from ?? ''}`];
}

export function seenEnvelopes(c: Client): SeenEnvelopes {
  const unstored = new Set<string>();
  const has = (key: string): boolean => unstored.has(key) || c.seen.has(key);
  /** The oldest key comes first. */
  const hasOldKeys = (): boolean => c.seen.values().next().value?.includes(MARK) === false;

  return {
    seenKey,

    isSeen(envelope) {
      const key = seenKey(envelope);
      return key !== null && (has(key) || (hasOldKeys() && oldKeys(envelope).some(has)));
    },

    markSeen(envelope) {
      const key = seenKey(envelope);
      if (!key || has(key)) return;
      // It grows by a stored batch at a time, so few come here: it takes a pass over all.
      if (c.seen.size > SEEN_MAX) c.seen = new Set([...c.seen].slice(-SEEN_MAX));
      unstored.add(key);
      c.delivery.commits.batch().stored.push(() => {
        unstored.delete(key);
        c.seen.add(key);
        return () => {
          c.seen.delete(key);
          unstored.add(key);
        };
      });
    },
  };
}
