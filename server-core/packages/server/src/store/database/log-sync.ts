/** Makes sure that what was committed survives a power cut: SQLite alone syncs its log only now and then. */
import { closeSync, fdatasync, openSync } from 'node:fs';
import { promisify } from 'node:util';

const sync = promisify(fdatasync);

export interface LogSync {
  /** Resolves once every commit made before the call is on the disk. Many callers share one wait. */
  reached(): Promise<void>;
  close(): void;
}

/** Another descriptor of the log is harmless: SQLite holds its locks on the files beside it. */
export function createLogSync(dbPath: string): LogSync {
  let file: number | undefined;
  let running: Promise<void> | undefined;
  let next: Promise<void> | undefined;

  async function start(): Promise<void> {
    file ??= openSync(`${dbPath}-wal`, 'r+');
    await sync(file);
  }

  function run(): Promise<void> {
    running = start().finally(() => {
      running = undefined;
    });
    return running;
  }

  /** The one that is running may have begun before the caller's commit. */
  function afterRunning(before: Promise<void>): Promise<void> {
    const begin = () => {
      next = undefined;
      return run();
    };
    next ??= before.then(begin, begin);
    return next;
  }

  return {
    reached: () => next ?? (running ? afterRunning(running) : run()),
    close() {
      if (file !== undefined) closeSync(file);
      file = undefined;
    },
  };
}
