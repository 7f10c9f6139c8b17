/** A thread that copies the database while the server goes on writing to it. */
import { chmodSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { errorMessage } from '@tarvesk/basics';
import { addBots, BOTS_FILE, copyDatabase } from '../bots/copy.ts';

const { src, dst } = workerData as { src: string; dst: string };

function copy(): number {
  copyDatabase(src, dst);
  // It holds the backup key and what passwords are checked against.
  chmodSync(dst, 0o600);
  try {
    addBots(dst, join(dirname(src), BOTS_FILE));
  } catch (error) {
    console.error(`[backup] ⚠ снимок без ботов: ${errorMessage(error)}`);
  }
  return statSync(dst).size;
}

try {
  parentPort?.postMessage({ ok: true, bytes: copy() });
} catch (error) {
  parentPort?.postMessage({ ok: false, error: errorMessage(error) });
}
