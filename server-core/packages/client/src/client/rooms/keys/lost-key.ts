/**
 * A device that opens an epoch may end before it has given the key to anybody, and a key may come from somebody whom no one
 * can vouch for: then a manager opens the next epoch.
 */
import { pause } from '../../../util/timers.ts';

const HAND_OUT_MS = 2000;

/** Tells after a while whether the key is still of no use; at once for a key that is being watched already. */
export function lostKeyWatch(): (keyRoom: string, isUseless: () => Promise<boolean>) => Promise<boolean> {
  const watched = new Set<string>();
  return async (keyRoom, isUseless) => {
    if (watched.has(keyRoom) || !(await isUseless())) return false;
    watched.add(keyRoom);
    try {
      // The device may be just about to hand it out.
      await pause(HAND_OUT_MS);
      return await isUseless();
    } finally {
      watched.delete(keyRoom);
    }
  };
}
