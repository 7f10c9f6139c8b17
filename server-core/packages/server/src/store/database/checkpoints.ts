/** Keeps the slow part of SQLite's work, checkpoints with their waits for the disk, off the road of the messages. */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { errorMessage, every, HOUR_MS } from '@tarvesk/basics';
import type { Database } from '@tarvesk/platform';

/** At this many pages in the log the server's own connection moves them, should no thread do it. */
const LOG_PAGES = 16_000;
const SQLITE_DEFAULT_PAGES = 1000;

const LOOK_MS = 1000;
/** Changed rows that are worth a thread, which holds 20 MB: some 35 messages. */
const ENOUGH_ROWS = 400;

interface Checkpoints {
  stop(): Promise<void>;
}

/** The thread lives for one checkpoint, or for as long as there is much to write. */
export function startCheckpoints(
  database: Database,
  path: string,
  { now, log }: { now: () => number; log: (line: string) => void },
): Checkpoints {
  const leaveUntil = (pages: number) => database.once(`PRAGMA wal_autocheckpoint = ${pages}`).get();
  const changedRows = () => Number(database.prepare('SELECT total_changes() AS rows').get()?.rows);
  let running: { worker: Worker; ended: Promise<unknown> } | null = null;
  // Whatever an earlier run has left in the log counts as well.
  let [moved, at] = [-1, now()];

  function begin() {
    const worker = new Worker(new URL('checkpoint-worker.ts', import.meta.url), { workerData: path });
    worker.on('message', () => {
      try {
        database.once('PRAGMA wal_checkpoint(PASSIVE)').get();
      } catch {
        // The disk is full, for instance: the thread asks again.
      }
    });
    // Nor by itself while the thread lives: after a snapshot there may be gigabytes to move.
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
    // What comes while a thread ends may be too late for it.
    if (running || !isDue) return;
    [moved, at] = [rows, now()];
    running = begin();
  });
  leaveUntil(LOG_PAGES);
  return {
    async stop() {
      job.stop();
      // Until it has ended, this process must not.
      running?.worker.ref();
      running?.worker.postMessage('stop');
      await running?.ended;
      leaveUntil(SQLITE_DEFAULT_PAGES);
    },
  };
}
