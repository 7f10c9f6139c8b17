/** The thread that moves what was committed from the write-ahead log into the database file. */
import { parentPort, workerData } from 'node:worker_threads';
import { every } from '@tarvesk/basics';
import { openSqlite } from '@tarvesk/platform';

const CHECKPOINT_MS = 250;

const database = openSqlite(String(workerData));
// "Passive" never makes the server's own connection wait, nor waits for it.
const checkpoint = database.prepare('PRAGMA wal_checkpoint(PASSIVE)');
// One that fails, on a full disk for instance, is made up for by the next.
const job = every('checkpoint', CHECKPOINT_MS, () => void checkpoint.get());

// Waiting for this message is also what keeps the thread running.
parentPort?.once('message', () => {
  job.stop();
  database.close();
});
