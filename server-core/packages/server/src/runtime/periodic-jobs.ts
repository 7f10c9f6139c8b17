/** Every periodic job of the homeserver in one table; none of them keeps the process alive. */
import { every } from '@tarvesk/platform';

export interface PeriodicJob {
  readonly name: string;
  readonly everyMs: number;
  readonly run: () => unknown;
}

export interface RunningJobs {
  stop(): void;
}

export function startJobs(jobs: readonly PeriodicJob[], log: (line: string) => void): RunningJobs {
  const running = jobs.map(({ name, everyMs, run }) => every(name, everyMs, run, { log }));
  return {
    stop() {
      for (const job of running) job.stop();
    },
  };
}

/** A period in milliseconds from the environment, never under its floor. */
export const periodFromEnv = (name: string, otherwise: number, floor: number): number =>
  Math.max(floor, Number(process.env[name]) || otherwise);
