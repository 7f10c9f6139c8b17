/** Long work in short steps: requests are served between them, and most of the time stays theirs. */
import { setTimeout as wait } from 'node:timers/promises';

const WORK_MS = 3;
/** For each millisecond of work, how many are left to everything else. */
const REST = 9;

/** Adds up what the steps give; ends early once `isStopped` says so. */
export async function runPaced(
  steps: Iterable<number>,
  isStopped: () => boolean = () => false,
): Promise<number> {
  let sum = 0;
  let began = performance.now();
  for (const count of steps) {
    sum += count;
    const worked = performance.now() - began;
    if (worked < WORK_MS) continue;
    await wait(worked * REST);
    if (isStopped()) break;
    began = performance.now();
  }
  return sum;
}
