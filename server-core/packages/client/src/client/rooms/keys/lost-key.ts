/** A device that opens an epoch may end before it has given the key to anybody: such a key will never arrive. */
import { pause } from '../../../util/timers.ts';

const HAND_OUT_MS = 2000;

/** Tells after a while whether still nobody holds the key; at once for a key that is being watched already. */
export function lostKeyWatch(): (keyRoom: string, hasNoHolder: () => Promise<boolean>) => Promise<boolean> {
  const watched = new Set<string>();
  return async (keyRoom, hasNoHolder) => {
    if (watched.has(keyRoom) || !(await hasNoHolder())) return false;
    watched.add(keyRoom);
    try {
      // The device may be just about to hand it out.
      await pause(HAND_OUT_MS);
      return await hasNoHolder();
    } finally {
      watched.delete(keyRoom);
    }
  };
}
