/**
 * The thread that moves what was committed from the write-ahead log into the database file. Before it ends it empties the
 * log, which would otherwise keep what users have erased.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { every, HOUR_MS } from '@tarvesk/basics';
import { openSqlite } from '@tarvesk/platform';

const CHECKPOINT_MS = 250;
/** Pages in the log that make it worth staying while there are more to come. */
const BUSY_PAGES = 25;
/**
 * Under steady writes a checkpoint from outside never quite reaches the end of the log, so the log could not start
 * anew. At this many pages the server's own connection is asked to do the small rest.
 */
const LOG_PAGES = 16_000;

const database = openSqlite(String(workerData));
// "Passive" never makes the server's own connection wait, nor waits for it.
const move = database.prepare('PRAGMA wal_checkpoint(PASSIVE)');
// This one does for a moment, since all has just been moved.
const empty = database.prepare('PRAGMA wal_checkpoint(TRUNCATE)');
const version = database.prepare('PRAGMA data_version');
let seen: unknown;
let emptiedAt = performance.now();

function end(): void {
  job.stop();
  database.close();
  parentPort?.close();
}

// One that fails, on a full disk for instance, is made up for by the next.
const job = every('checkpoint', CHECKPOINT_MS, () => {
  const before = seen;
  seen = version.get()?.data_version;
  const { log, checkpointed } = move.get() ?? {};
  const pages = Number(log);
  // Not while a snapshot reads: what has gathered until its end is moved here first.
  if (pages >= LOG_PAGES && checkpointed === log) {
    move.get();
    parentPort?.postMessage('rest');
  }
  const isBusy = seen !== before && pages >= BUSY_PAGES;
  if (isBusy && performance.now() - emptiedAt < HOUR_MS) return;
  // Whoever still reads from the log, such as a snapshot, is waited for.
  if (empty.get()?.busy !== 0) return;
  emptiedAt = performance.now();
  if (!isBusy) end();
});

// Waiting for this message is also what keeps the thread running.
parentPort?.once('message', end);
