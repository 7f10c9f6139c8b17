/** Makes sure that what was committed survives a power cut: SQLite alone syncs its log only now and then. */
import { closeSync, fdatasync, openSync } from 'node:fs';
import { promisify } from 'node:util';

const sync = promisify(fdatasync);

export interface LogSync {
  /** Resolves once every commit made before the call is on the disk. */
  reached(): Promise<void>;
  close(): void;
}

/** Another descriptor of the log is harmless: SQLite holds its locks on the files beside it. */
export function createLogSync(dbPath: string): LogSync {
  let file: number | undefined;

  return {
    async reached() {
      file ??= openSync(`${dbPath}-wal`, 'r');
      await sync(file);
    },
    close() {
      if (file !== undefined) closeSync(file);
      file = undefined;
    },
  };
}
