/** Periodic jobs that never overlap themselves, never stop on a failure and never keep a process alive. */
import { errorMessage } from './app-error.ts';
import { joined } from './joined.ts';

/** The longest time that a timer can wait. Node turns a longer one into one millisecond. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1;

export interface PeriodicJob {
  stop(): void;
  /** Runs the job now, or joins the run that is under way. Never fails. */
  run(): Promise<void>;
}

export function every(
  name: string,
  ms: number,
  job: () => unknown,
  { log }: { log?: ((line: string) => void) | undefined } = {},
): PeriodicJob {
  if (!(ms > 0)) throw new RangeError(`${name}: неверный период ${ms}`);
  const run = joined(async () => {
    try {
      await job();
    } catch (error) {
      log?.(`${name}: ${errorMessage(error)}`);
    }
  });

  const timer = setInterval(() => void run(), Math.min(ms, LONGEST_TIMER_MS));
  timer.unref();
  return { stop: () => clearInterval(timer), run };
}
