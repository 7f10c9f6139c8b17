/** Timers that do not keep the host's process alive unless asked to. */
import { attempt } from './attempt.ts';

export interface Timer {
  stop(): void;
}

export interface TimerOptions {
  readonly keepAlive?: boolean;
}

type Job = () => unknown;

/** Lets the process end while the timer still runs. Browsers don't need this: their timers are mere numbers. */
function release(handle: unknown): void {
  if (typeof handle !== 'object' || handle === null) return;
  if ('unref' in handle && typeof handle.unref === 'function') handle.unref();
}

export function after(ms: number, job: Job, { keepAlive = false }: TimerOptions = {}): Timer {
  const handle = setTimeout(attempt, ms, job);
  if (!keepAlive) release(handle);
  return { stop: () => clearTimeout(handle) };
}

export function repeat(ms: number, job: Job): Timer {
  const handle = setInterval(attempt, ms, job);
  release(handle);
  return { stop: () => clearInterval(handle) };
}

/** A timer for one job at a time. While it runs, setting it again has no effect. */
export function alarm(start: typeof after = after) {
  let timer: Timer | null = null;
  return {
    get isSet() {
      return timer !== null;
    },
    set(ms: number, job: Job, options?: TimerOptions): void {
      const run = () => {
        timer = null;
        return job();
      };
      timer ??= start(ms, run, options);
    },
    stop(): void {
      timer?.stop();
      timer = null;
    },
  };
}

/**
 * Repeats a job that fails. Each call of `later` doubles the pause, until `reset` begins with the shortest one again.
 */
export function retries(firstMs: number, lastMs: number, job: Job, start: typeof after = after) {
  const timer = alarm(start);
  let ms = firstMs;
  function later(): void {
    if (timer.isSet) return;
    timer.set(ms, job);
    ms = Math.min(2 * ms, lastMs);
  }
  function reset(): void {
    timer.stop();
    ms = firstMs;
  }
  return {
    later,
    reset,
    /** Repeats the job soon: the pause is no longer than the first one. */
    soon(): void {
      if (ms > 2 * firstMs) reset();
      later();
    },
    stop: timer.stop,
  };
}

/** Waits, but does not keep the process alive. */
export const pause = (ms: number): Promise<void> => new Promise((resolve) => after(ms, resolve));

export const sleep = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));
