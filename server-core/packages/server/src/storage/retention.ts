/** Deletes files after the auto-delete period of their room or direct chat. */
import type { StorageCore } from './core.ts';
import { isForeign, sharedName } from './foreign.ts';
import { type Sent, sendingsOf } from './media-index.ts';
import type { Sendings } from './sendings.ts';

const ENTRIES_A_STEP = 200;

export const retentionOps = (core: StorageCore, { withdraw }: Pick<Sendings, 'withdraw'>) => {
  /** Deletes files in steps, between which others are served. Gives the number of deleted files after each step. */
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
    /** Deletes old files of rooms. `secondsOf` gets a chat of the file, and the name that all its copies share. */
    pruneGroupMedia: (secondsOf: (sent: Sent, name: string) => number): Generator<number> =>
      prune(
        (sent, id) =>
          sent.room !== undefined && isOver(sent, () => secondsOf(sent, sharedName(id)), core.now()),
        false,
      ),

    /** Deletes old files of direct chats. `isCopy` is true for files that other homeservers have sent. */
    pruneDmMedia: (secondsOf: (pair: [string, string], isCopy: boolean) => number): Generator<number> =>
      prune(
        ({ dm, at }, id) =>
          dm !== undefined && isOver({ at }, () => secondsOf(dm, isForeign(id)), core.now()),
        true,
      ),
  };
};

/** Whether a file is over its time. Never when the period is unknown or zero. */
function isOver({ at }: { at: number }, secondsOf: () => number, now: number): boolean {
  try {
    const seconds = secondsOf();
    return Number.isFinite(seconds) && seconds > 0 && at < now - seconds * 1000;
  } catch {
    return false;
  }
}
