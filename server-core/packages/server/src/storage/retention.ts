/** Removing media whose room's or direct chat's auto-delete period is over. */
import type { Blobs } from './blobs.ts';
import type { StorageCore } from './core.ts';
import { sharedName } from './foreign.ts';
import type { MediaIndexEntry } from './media-index.ts';

const ENTRIES_A_STEP = 200;

export const retentionOps = (core: StorageCore, blobs: Blobs) => {
  /** Gives the number of files that each step removed; between two steps everything else may run. */
  function* prune(isExpired: (entry: MediaIndexEntry, id: string) => boolean): Generator<number> {
    let seen = 0;
    let removed = 0;
    for (const [id, entry] of core.index) {
      if (isExpired(entry, id) && blobs.removeEntry(id)) removed++;
      if (++seen % ENTRIES_A_STEP !== 0) continue;
      if (removed) core.media.commitLater();
      yield removed;
      removed = 0;
    }
    if (removed) core.media.commitLater();
    yield removed;
  }

  return {
    /** `secondsOf` gets the name that all copies of a file share. */
    pruneGroupMedia: (secondsOf: (entry: MediaIndexEntry, name: string) => number): Generator<number> =>
      prune(
        (entry, id) =>
          entry.room !== undefined && isOver(entry, () => secondsOf(entry, sharedName(id)), core.now()),
      ),

    pruneDmMedia: (secondsOf: (pair: [string, string]) => number): Generator<number> =>
      prune(
        ({ room, keep, dm, ...entry }) =>
          !room && !keep && !!dm && isOver(entry, () => secondsOf(dm), core.now()),
      ),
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
