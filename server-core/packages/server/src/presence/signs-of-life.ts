/**
 * When somebody last used an account, whatever presence shows of it: only from this it is judged whether its owner may
 * have died.
 */
import { BoundedMap } from '@tarvesk/basics';
import type { PresenceNeeds } from './types.ts';

/** The exact time is kept in memory; a restart may lose this much of it. */
const SAVE_EVERY_MS = 3_600_000;
const MAX_REMEMBERED_USERS = 100_000;

export function createSignsOfLife({ store, live, now }: PresenceNeeds) {
  const known = new BoundedMap<string, { at: number; savedAt: number }>({ max: MAX_REMEMBERED_USERS });

  /** Somebody signed in to the account, connected to it or did something in it. */
  function noteAlive(userId: string): void {
    const at = now();
    const last = known.get(userId);
    if (last && Math.abs(at - last.savedAt) < SAVE_EVERY_MS) {
      last.at = at;
      return;
    }
    known.set(userId, { at, savedAt: at });
    try {
      store.setLastAlive(userId, at);
    } catch {
      // What the user is doing must not fail for it; it is still known here.
    }
  }

  return {
    noteAlive,
    /** When that was, or when presence last saw the user; 0 for never. */
    lastAliveOf(userId: string): number {
      if (live.isOpen(userId)) noteAlive(userId);
      return Math.max(known.get(userId)?.at ?? 0, store.getLastAlive(userId), store.getLastSeen(userId));
    },
  };
}
