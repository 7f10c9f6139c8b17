/** Syncs SQLite's log, so that commits survive a power cut. SQLite itself does that only now and then. */
import { closeSync, fdatasync, openSync } from 'node:fs';
import { promisify } from 'node:util';
import { joinedAfresh } from '@tarvesk/basics';

const sync = promisify(fdatasync);

export type LogSync = ReturnType<typeof createLogSync>;

/** The log is opened a second time here. Closing it doesn't end SQLite's locks, which are on other files. */
export function createLogSync(dbPath: string) {
  let file: number | undefined;
  return {
    /** Resolves once every commit made before the call is on the disk. Many callers share one wait. */
    reached: joinedAfresh(async () => {
      file ??= openSync(`${dbPath}-wal`, 'r+');
      await sync(file);
    }),
    close(): void {
      if (file !== undefined) closeSync(file);
      file = undefined;
    },
  };
}
