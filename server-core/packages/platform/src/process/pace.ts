/** Does long work in short steps. Requests are served between the steps, and get most of the time. */
import { setTimeout as wait } from 'node:timers/promises';

const WORK_MS = 3;
/** How many milliseconds are left to requests after each millisecond of work. */
const REST = 9;

/** Runs all steps. `note` gets the number that each step yields. The work ends early once `isStopped` returns true. */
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
