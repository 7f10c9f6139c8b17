/**
 * Remembers which envelopes were seen, so that none is shown twice. Once decoded, an envelope is known in memory. The saved
 * state has it only after the host has stored its text: after a crash before that, the text is read again.
 */
import type { Client } from '../types/client.ts';
import type { SeenEnvelopes, SeenFields } from './types.ts';

export const SEEN_MAX = 3000;

const MARK = '|||';

/**
 * The key names the sender, so that nobody can use up another's message id. It names no devices, since a homeserver can write
 * any.
 */
const seenKey = ({ msgId, from }: SeenFields): string | null =>
  msgId ? `${msgId}${MARK}${from ?? ''}` : null;

/** The keys under which earlier versions have saved the envelope. */
function oldKeys({ msgId, from, fromDevice, toDevice }: SeenFields): string[] {
  const key = `${msgId}|${fromDevice ?? ''}|${toDevice ?? ''}`;
  return [key, `${key}|${from ?? ''}`];
}

export function seenEnvelopes(c: Client): SeenEnvelopes {
  const unstored = new Set<string>();
  const has = (key: string): boolean => unstored.has(key) || c.seen.has(key);
  /** Whether entries of an earlier version are left. They are the oldest, so they stand first. */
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
      // To cut the set takes a pass over all keys. That happens once for each stored batch, not with each message.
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
