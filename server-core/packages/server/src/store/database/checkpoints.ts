/** Keeps the slow part of SQLite's work, checkpoints with their waits for the disk, off the road of the messages. */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { errorMessage, every } from '@tarvesk/basics';
import type { Store } from '../index.ts';

/**
 * Under steady writes a checkpoint from outside never quite reaches the end of the log, so the log could not start
 * anew. At this many pages the server's own connection does the small rest.
 */
const LOG_PAGES = 16_000;
const SQLITE_DEFAULT_PAGES = 1000;

interface Checkpoints {
  stop(): Promise<void>;
}

export function startCheckpoints(
  store: Pick<Store, 'dbPath' | '_once'>,
  log: (line: string) => void,
): Checkpoints {
  const leaveUntil = (pages: number) => store._once(`PRAGMA wal_autocheckpoint = ${pages}`).get();
  const worker = new Worker(new URL('checkpoint-worker.ts', import.meta.url), { workerData: store.dbPath });
  const ended = once(worker, 'exit').catch((error: unknown) => {
    log(`перенос журнала базы остановлен: ${errorMessage(error)}`);
    leaveUntil(SQLITE_DEFAULT_PAGES);
  });
  worker.unref();
  leaveUntil(LOG_PAGES);
  return {
    async stop() {
      worker.postMessage('stop');
      await ended;
      leaveUntil(SQLITE_DEFAULT_PAGES);
    },
  };
}

const LOOK_MS = 1000;
/** New messages and posts in that time that make the thread worth the 20 MB that it holds. */
const BUSY = 50;
const QUIET_LOOKS = 300;

/** As `startCheckpoints`, but only while there is much to write: alone, the store does it well enough. */
export function startCheckpointsWhenBusy(
  store: Pick<Store, 'dbPath' | '_once' | 'seq'>,
  log: (line: string) => void,
): Checkpoints {
  let running: Checkpoints | null = null;
  let quiet = 0;
  let { seq } = store;
  const job = every(
    'checkpoints',
    LOOK_MS,
    async () => {
      const isBusy = store.seq - seq >= BUSY;
      seq = store.seq;
      quiet = isBusy ? 0 : quiet + 1;
      if (isBusy) running ??= startCheckpoints(store, log);
      else if (running && quiet >= QUIET_LOOKS) {
        await running.stop();
        running = null;
      }
    },
    { log },
  );
  return {
    async stop() {
      job.stop();
      await running?.stop();
    },
  };
}
