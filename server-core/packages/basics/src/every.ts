/** Periodic jobs that never overlap themselves, never stop on a failure and never keep a process alive. */
import { errorMessage } from './app-error.ts';

const LONGEST_TIMER_MS = 2 ** 31 - 1;

export interface PeriodicJob {
  stop(): void;
  /** Runs a pass now, or joins the one that is running. Never fails. */
  run(): Promise<void>;
}

export interface PeriodicJobOptions {
  log?: ((line: string) => void) | undefined;
  onError?: ((error: unknown) => void) | undefined;
}

export function every(
  name: string,
  ms: number,
  job: () => unknown,
  { log, onError }: PeriodicJobOptions = {},
): PeriodicJob {
  // The runtime turns a period that it can't keep into one millisecond.
  if (!(ms > 0)) throw new RangeError(`${name}: неверный период ${ms}`);
  let running: Promise<void> | undefined;

  async function pass(): Promise<void> {
    try {
      await job();
    } catch (error) {
      log?.(`${name}: ${errorMessage(error)}`);
      onError?.(error);
    }
  }

  function run(): Promise<void> {
    running ??= pass().finally(() => {
      running = undefined;
    });
    return running;
  }

  const timer = setInterval(() => void run(), Math.min(ms, LONGEST_TIMER_MS));
  timer.unref();
  return { stop: () => clearInterval(timer), run };
}
