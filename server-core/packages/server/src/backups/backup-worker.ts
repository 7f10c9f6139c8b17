/** A thread that copies the database while the server goes on writing to it. */
import { chmodSync, rmSync, statSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';

const { src, dst } = workerData as { src: string; dst: string };

function copy(): number {
  rmSync(dst, { force: true });
  const database = new DatabaseSync(src, { readOnly: true });
  try {
    database.exec('PRAGMA busy_timeout = 10000');
    database.exec(`VACUUM INTO '${dst.replaceAll("'", "''")}'`);
  } finally {
    database.close();
  }
  // It holds the backup key and what passwords are checked against.
  chmodSync(dst, 0o600);
  return statSync(dst).size;
}

try {
  parentPort?.postMessage({ ok: true, bytes: copy() });
} catch (error) {
  parentPort?.postMessage({ ok: false, error: error instanceof Error ? error.message : String(error) });
}
