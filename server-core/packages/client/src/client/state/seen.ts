/**
 * Remembers which envelopes this device has decoded, so that none is shown twice. The saved state gets an envelope only
 * once the host has stored its text: if the app crashes before that, the text is shown again.
 */
import type { Client } from '../types/client.ts';
import type { SeenEnvelopes, SeenFields } from './types.ts';

export const SEEN_MAX = 3000;

const MARK = '|||';

/** The name of an envelope: its id and its sender, so that nobody can use up the id of another's message. */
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
      // Cutting the set takes a pass over all its keys. So it is done once for each stored batch, and not for each
      // message.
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
