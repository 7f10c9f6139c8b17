/**
 * Ends a process that hangs while its release is on trial, and notes it for the next start, which then goes back. It runs
 * in a thread of its own, since the main one may be the one that is stuck.
 */
import { join } from 'node:path';
import { isMainThread, Worker, workerData } from 'node:worker_threads';
import { PENDING, type Pending, readRecord, writeJson } from './records.ts';

const LIMIT_MS = 5 * 60_000;
const TICK_MS = 1000;

/** What the two threads share: whether the trial is over, and whether time counts. */
const [OVER, PAUSED] = [0, 1];

interface Watched {
  readonly trialCells: SharedArrayBuffer;
  readonly limitMs: number;
  /** Of the release's record. */
  readonly folder: string;
}

/** What a release finds of its trial, under this name since it may be newer or older than the guard. */
export const TRIAL = Symbol.for('tarvesk.trial');

export interface Trial {
  /** The time of the installation, by which the record on the disk is known. */
  readonly at: number | undefined;
  /** The release works. */
  passed(): void;
  /** For work that rightly takes long, such as a one-time change of the database. */
  pause(on: boolean): void;
}

export function watchTrial(
  { trial: { at }, folder }: { readonly trial: Partial<Pending>; readonly folder: string },
  limitMs = LIMIT_MS,
): Trial {
  const trialCells = new SharedArrayBuffer(8);
  const cells = new Int32Array(trialCells);
  const watched: Watched = { trialCells, limitMs, folder };
  const worker = new Worker(new URL(import.meta.url), { workerData: watched });
  worker.unref();
  // Without the thread the trial goes on as it would without a hang.
  worker.on('error', () => {});
  const set = (cell: number, on: boolean) => {
    Atomics.store(cells, cell, on ? 1 : 0);
    Atomics.notify(cells, cell);
  };
  return { at, passed: () => set(OVER, true), pause: (on) => set(PAUSED, on) };
}

/** Its own ticks count, so that a machine that slept doesn't end the program. */
function wait({ trialCells, limitMs, folder }: Watched): void {
  const cells = new Int32Array(trialCells);
  let waited = 0;
  while (waited < limitMs) {
    const tick = Math.min(TICK_MS, limitMs);
    if (Atomics.wait(cells, OVER, 0, tick) !== 'timed-out') return;
    if (Atomics.load(cells, PAUSED) === 0) waited += tick;
  }
  try {
    const record = readRecord<Pending>(folder, PENDING);
    if (record) writeJson(join(folder, PENDING), { ...record, hung: true });
  } catch {
    // On a full disk the starts are counted, as far as they can be.
  }
  process.kill(process.pid, 'SIGKILL');
}

if (!isMainThread && workerData?.trialCells) wait(workerData);
