/** Removing media whose room's or direct chat's auto-delete period is over. */
import type { Blobs } from './blobs.ts';
import type { StorageCore } from './core.ts';
import type { MediaIndexEntry } from './media-index.ts';

export const retentionOps = (core: StorageCore, blobs: Blobs) => {
  function prune(isExpired: (entry: MediaIndexEntry) => boolean): number {
    const expired = [...core.index].filter(([, entry]) => isExpired(entry));
    for (const [id] of expired) blobs.removeEntry(id);
    if (expired.length) core.media.commitLater();
    return expired.length;
  }

  return {
    pruneGroupMedia: (secondsOf: (entry: MediaIndexEntry) => number, now = core.now()): number =>
      prune((entry) => entry.room !== undefined && isOver(entry, () => secondsOf(entry), now)),

    pruneDmMedia: (secondsOf: (pair: [string, string]) => number, now = core.now()): number =>
      prune(
        ({ room, keep, dm, ...entry }) => !room && !keep && !!dm && isOver(entry, () => secondsOf(dm), now),
      ),

    pruneOlderThan: (seconds: number): number =>
      prune(({ room, at }) => !room && Number.isFinite(seconds) && at < core.now() - seconds * 1000),
  };
};

/** A period that can't be told, or that is none, deletes nothing. */
function isOver({ at = 0 }: { at?: number }, secondsOf: () => number, now: number): boolean {
  try {
    const seconds = secondsOf();
    return Number.isFinite(seconds) && seconds > 0 && at < now - seconds * 1000;
  } catch {
    return false;
  }
}
