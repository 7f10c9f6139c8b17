/** An area of a program: what it serves, what it does now and then, and how it ends. */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { errorMessage, every, within } from '@tarvesk/basics';
import type { Route } from './route.ts';
import type { Service } from './service.ts';
import type { GuardedUpgrade } from './socket-door.ts';

export type UpgradeHandler = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

export interface Part<Request, Access = 'open'> {
  readonly routes?: readonly Route<Request, Access>[];
  readonly jobs?: readonly Job[];
  /** WebSocket connections, by path: the `handleUpgrade` of a `createSocketDoor`. */
  readonly upgrades?: Readonly<Record<string, GuardedUpgrade>>;
  /**
   * Called once the ports are open, for parts that must know them or answer packets with `service.take`. The program's
   * start waits for it, and fails with it.
   */
  readonly start?: (service: Service) => unknown;
  /** Called when the program ends or fails to start. The part takes no new work; its last answers are still sent. */
  readonly stop?: () => unknown;
  /** Called after the last answer. The part saves what must not be lost and closes its files; a promise is waited for. */
  readonly close?: () => unknown;
}

export interface Job {
  /** The job's name in the log when it fails. */
  readonly name: string;
  readonly everyMs: number;
  /** A job never runs twice at the same time. */
  readonly run: () => unknown;
  /** When the job runs for the first time: by default after `everyMs`, with 0 at once. */
  readonly firstAfterMs?: number;
}

type Ends = Pick<Part<never, never>, 'stop' | 'close'>;
type Log = (line: string) => void;

/** The end of the program waits no longer than this for one part. */
const CLOSE_MS = 10_000;

/** Starts the jobs. The result is a part too, which ends them with the program. */
export function startJobs(jobs: readonly Job[], log: Log): { stop(): void } {
  const running = jobs.map(({ name, everyMs, run, firstAfterMs }) => {
    const job = every(name, everyMs, run, { log });
    if (firstAfterMs === 0) void job.run();
    const first = firstAfterMs ? setTimeout(job.run, firstAfterMs).unref() : undefined;
    return { job, first };
  });
  return {
    stop() {
      for (const { job, first } of running) {
        clearTimeout(first);
        job.stop();
      }
    },
  };
}

/** Runs one step of the program's end. A failure is logged, and the next step runs all the same. */
async function attempt(step: (() => unknown) | undefined, log: Log): Promise<void> {
  try {
    await step?.();
  } catch (error) {
    log(`остановка: ${errorMessage(error)}`);
  }
}

/** Calls `stop` of all parts, the last one first, and waits for none. */
export function stopParts(parts: readonly Ends[], log: Log): void {
  for (const { stop } of parts.toReversed()) void attempt(stop, log);
}

/** Closes one part after the other, the last one first: a part may need those that were made before it. */
export async function closeParts(parts: readonly Ends[], log: Log): Promise<void> {
  for (const { close } of parts.toReversed()) await within(CLOSE_MS, attempt(close, log));
}

/** Ends the parts of a program that fails before all of them are put together. */
export async function endParts(parts: readonly Ends[], log: Log): Promise<void> {
  stopParts(parts, log);
  await closeParts(parts, log);
}
