/** Keeps SQLite's checkpoints away from the event loop: they wait for the disk, and messages would wait with them. */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { errorMessage, every, HOUR_MS } from '@tarvesk/basics';
import type { Database } from '@tarvesk/platform';

/** At this number of pages in the log the homeserver's own connection moves them, if no thread has done it before. */
const LOG_PAGES = 16_000;
const SQLITE_DEFAULT_PAGES = 1000;

const LOOK_MS = 1000;
/** After this many changed rows, some 35 messages, a thread starts. It isn't kept, since it takes 20 MB of memory. */
const ENOUGH_ROWS = 400;

interface Checkpoints {
  stop(): Promise<void>;
}

/**
 * Starts a thread when there is something to move. It ends after one checkpoint, or when the writing has calmed down.
 */
export function startCheckpoints(
  database: Database,
  path: string,
  { now, log }: { now: () => number; log: (line: string) => void },
): Checkpoints {
  const leaveUntil = (pages: number) => database.once(`PRAGMA wal_autocheckpoint = ${pages}`).get();
  const changedRows = () => Number(database.prepare('SELECT total_changes() AS rows').get()?.rows);
  let running: { worker: Worker; ended: Promise<unknown> } | null = null;
  // -1 lets a thread start after an hour even without changes, to move what an earlier run has left in the log.
  let [moved, at] = [-1, now()];

  function begin() {
    const worker = new Worker(new URL('checkpoint-worker.ts', import.meta.url), { workerData: path });
    worker.on('message', () => {
      try {
        database.once('PRAGMA wal_checkpoint(PASSIVE)').get();
      } catch {
        // The disk may be full. The thread asks again.
      }
    });
    // After a backup the log may have gigabytes. If the homeserver's own connection moved them, messages would wait.
    worker.once('online', () => leaveUntil(0));
    worker.unref();
    const ended = once(worker, 'exit')
      .then(
        () => leaveUntil(LOG_PAGES),
        (error: unknown) => {
          job.stop();
          log(`перенос журнала базы остановлен: ${errorMessage(error)}`);
          leaveUntil(SQLITE_DEFAULT_PAGES);
        },
      )
      .finally(() => {
        running = null;
      });
    return { worker, ended };
  }

  const job = every('checkpoints', LOOK_MS, () => {
    const rows = changedRows();
    const isDue = rows - moved >= ENOUGH_ROWS || (rows > moved && Math.abs(now() - at) >= HOUR_MS);
    // A thread that is about to end may miss new changes: the next look starts another one.
    if (running || !isDue) return;
    [moved, at] = [rows, now()];
    running = begin();
  });
  leaveUntil(LOG_PAGES);
  return {
    async stop() {
      job.stop();
      // Keeps the process alive until the thread has emptied the log.
      running?.worker.ref();
      running?.worker.postMessage('stop');
      await running?.ended;
      leaveUntil(SQLITE_DEFAULT_PAGES);
    },
  };
}
