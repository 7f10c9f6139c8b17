/** Removing media whose room's or direct chat's auto-delete period is over. */
import type { StorageCore } from './core.ts';
import { isForeign, sharedName } from './foreign.ts';
import { type Sent, sendingsOf } from './media-index.ts';
import type { Sendings } from './sendings.ts';

const ENTRIES_A_STEP = 200;

export const retentionOps = (core: StorageCore, { withdraw }: Pick<Sendings, 'withdraw'>) => {
  /** Gives the number of files that each step removed; between two steps everything else may run. */
  function* prune(isExpired: (sent: Sent, id: string) => boolean, sparesKept: boolean): Generator<number> {
    let seen = 0;
    let removed = 0;
    for (const [id, entry] of core.index) {
      const isMeant = (sent: Sent) => isExpired(sent, id);
      const isDue = !(sparesKept && entry.keep) && sendingsOf(entry).some(isMeant);
      if (isDue && core.discard(() => withdraw(id, isMeant), { isSafe: false })) removed++;
      if (++seen % ENTRIES_A_STEP !== 0) continue;
      yield removed;
      removed = 0;
    }
    yield removed;
  }

  return {
    /** `secondsOf` gets the name that all copies of a file share. */
    pruneGroupMedia: (secondsOf: (sent: Sent, name: string) => number): Generator<number> =>
      prune(
        (sent, id) =>
          sent.room !== undefined && isOver(sent, () => secondsOf(sent, sharedName(id)), core.now()),
        false,
      ),

    /** `isCopy`: of another homeserver's file. */
    pruneDmMedia: (secondsOf: (pair: [string, string], isCopy: boolean) => number): Generator<number> =>
      prune(
        ({ dm, at }, id) =>
          dm !== undefined && isOver({ at }, () => secondsOf(dm, isForeign(id)), core.now()),
        true,
      ),
  };
};

/** A period that can't be told, or that is none, deletes nothing. */
function isOver({ at }: { at: number }, secondsOf: () => number, now: number): boolean {
  try {
    const seconds = secondsOf();
    return Number.isFinite(seconds) && seconds > 0 && at < now - seconds * 1000;
  } catch {
    return false;
  }
}
