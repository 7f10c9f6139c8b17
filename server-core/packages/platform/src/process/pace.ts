/** Long work in short steps: requests are served between them, and most of the time stays theirs. */
import { setTimeout as wait } from 'node:timers/promises';

const WORK_MS = 3;
/** For each millisecond of work, how many are left to everything else. */
const REST = 9;

/** Tells what each step gives; ends early once `isStopped` says so. */
export async function runPaced(
  steps: Iterable<number>,
  note: (count: number) => void = () => {},
  isStopped: () => boolean = () => false,
): Promise<void> {
  let began = performance.now();
  for (const count of steps) {
    note(count);
    const worked = performance.now() - began;
    if (worked < WORK_MS) continue;
    await wait(worked * REST);
    if (isStopped()) return;
    began = performance.now();
  }
}
