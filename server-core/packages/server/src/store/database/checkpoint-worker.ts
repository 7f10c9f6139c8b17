/**
 * A thread that moves committed data from SQLite's write-ahead log into the database file. It empties the log before it
 * ends, since the log would otherwise keep what users have erased.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { every, HOUR_MS } from '@tarvesk/basics';
import { openSqlite } from '@tarvesk/platform';

const CHECKPOINT_MS = 250;
/** With so many pages in the log the thread stays and waits for more. */
const BUSY_PAGES = 25;
/**
 * Under steady writes a thread never quite reaches the end of the log, and the log would grow for ever. At this many
 * pages it asks the homeserver's own connection to move the rest.
 */
const LOG_PAGES = 16_000;

const database = openSqlite(String(workerData));
// "Passive" means that the homeserver's own connection and this thread never wait for each other.
const move = database.prepare('PRAGMA wal_checkpoint(PASSIVE)');
// "Truncate" makes the homeserver's connection wait for a moment only, since nearly everything was moved before.
const empty = database.prepare('PRAGMA wal_checkpoint(TRUNCATE)');
const version = database.prepare('PRAGMA data_version');
let seen: unknown;
let emptiedAt = performance.now();

function end(): void {
  job.stop();
  database.close();
  parentPort?.close();
}

// When a checkpoint fails, for instance on a full disk, the next one does its work.
const job = every('checkpoint', CHECKPOINT_MS, () => {
  const before = seen;
  seen = version.get()?.data_version;
  const { log, checkpointed } = move.get() ?? {};
  const pages = Number(log);
  // While a backup reads the log, the log can't start anew and may grow by gigabytes. This thread moves most of that,
  // so that the homeserver's own connection has little left to do.
  if (pages >= LOG_PAGES && checkpointed === log) {
    move.get();
    parentPort?.postMessage('rest');
  }
  const isBusy = seen !== before && pages >= BUSY_PAGES;
  if (isBusy && performance.now() - emptiedAt < HOUR_MS) return;
  // A backup may still be reading from the log: then the next run tries again.
  if (empty.get()?.busy !== 0) return;
  emptiedAt = performance.now();
  if (!isBusy) end();
});

// Listening for the message also keeps the thread running. Without a listener it would end by itself.
parentPort?.once('message', end);
