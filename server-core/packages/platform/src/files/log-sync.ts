/** Makes sure that what was committed survives a power cut: SQLite alone syncs its log only now and then. */
import { closeSync, fdatasync, openSync } from 'node:fs';
import { promisify } from 'node:util';
import { joinedAfresh } from '@tarvesk/basics';

const sync = promisify(fdatasync);

export type LogSync = ReturnType<typeof createLogSync>;

/** Another descriptor of the log is harmless: SQLite holds its locks on the files beside it. */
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
