/** Calls through one relay, from threads of their own. */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import type { Program } from '../homeserver/process.ts';
import type { Road } from './legs.ts';

export interface CallLoad {
  readonly road: Road;
  readonly port: number;
  readonly calls: number;
  /** How long people talk. With 0 the calls are only opened. */
  readonly seconds: number;
  readonly id: number;
}

export interface CallResult {
  sent: number;
  readonly delays: number[];
}

const THREADS = 2;
let rounds = 0;
const CLOCK_TICKS = 100;

/** Seconds of one core that the process has used. */
function cpuSeconds({ child }: Program): number {
  const [, fields = ''] = readFileSync(`/proc/${child.pid}/stat`, 'utf8').split(') ');
  const [user, system] = fields.split(' ').slice(11, 13).map(Number);
  return ((user ?? 0) + (system ?? 0)) / CLOCK_TICKS;
}

/** `whileOpen` runs when all legs have joined, before anybody speaks. */
export async function talk(
  program: Program,
  { road, calls, seconds }: Pick<CallLoad, 'road' | 'calls' | 'seconds'>,
  whileOpen: () => Promise<void> = async () => {},
): Promise<CallResult & { cpu: number }> {
  const round = rounds++;
  const workers = Array.from({ length: THREADS }, (_, thread) => {
    // Each round has new call ids, since the relay remembers the ends of former calls for a while.
    const id = round * THREADS + thread;
    const workerData: CallLoad = { road, port: program.port, calls: calls / THREADS, seconds, id };
    return new Worker(new URL('load-worker.ts', import.meta.url), { workerData });
  });
  await Promise.all(workers.map((worker) => once(worker, 'message')));
  await whileOpen();
  const before = cpuSeconds(program);
  const results = workers.map((worker) => once(worker, 'message'));
  for (const worker of workers) worker.postMessage('go');
  const parts: CallResult[] = (await Promise.all(results)).flat();
  return {
    sent: parts.reduce((sum, { sent }) => sum + sent, 0),
    delays: parts.flatMap(({ delays }) => delays),
    cpu: cpuSeconds(program) - before,
  };
}
