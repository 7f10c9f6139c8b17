/**
 * A device that opens an epoch may end before it has given the key to anybody, and a key may come from somebody whom no one
 * can vouch for: then a manager opens the next epoch.
 */
import { after, pause } from '../../../util/timers.ts';

const HAND_OUT_MS = 2000;
/** Large groups get the key within seconds, the first of them at once. */
const ALONE_MS = 60_000;
/** So that not every manager opens an epoch of his own. */
const SPREAD_MS = 15_000;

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

/**
 * Tells whether one participant has kept a new key to himself for too long: he ended after he had stored his own wrap. Until
 * then `again` is called when the time is over. `key` names the epoch too.
 */
export function keptKeyWatch(): (key: string, again: () => unknown) => boolean {
  /** Keys to whether their time is over. */
  const watched = new Map<string, boolean>();
  return (key, again) => {
    const isOver = watched.get(key);
    if (isOver !== undefined) return isOver;
    watched.set(key, false);
    after(ALONE_MS + Math.random() * SPREAD_MS, () => {
      watched.set(key, true);
      return again();
    });
    return false;
  };
}
