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
   * The ports are open: for what has to know them, or answers packets with `service.take`. It is waited for, and a
   * failure ends the program's start.
   */
  readonly start?: (service: Service) => unknown;
  /** The program ends, or has failed to start: take no new work, and let go of what would keep connections open. Answers are still written. */
  readonly stop?: () => unknown;
  /** The last answer is out: finish what must not be lost, and close the files. A promise is waited for. */
  readonly close?: () => unknown;
}

export interface Job {
  /** For the log, when a pass fails. */
  readonly name: string;
  readonly everyMs: number;
  /** Passes never overlap. */
  readonly run: () => unknown;
  /** When it runs for the first time, if not after one period; 0 is at once. */
  readonly firstAfterMs?: number;
}

type Ends = Pick<Part<never, never>, 'stop' | 'close'>;
type Log = (line: string) => void;

/** No part may hold up the end of the program for longer. */
const CLOSE_MS = 10_000;

/** The part that runs the jobs. */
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

/** Each step stands for itself: one that fails must not keep the next from running. */
async function attempt(step: (() => unknown) | undefined, log: Log): Promise<void> {
  try {
    await step?.();
  } catch (error) {
    log(`остановка: ${errorMessage(error)}`);
  }
}

/** All at once, the last one first; nothing is waited for. */
export function stopParts(parts: readonly Ends[], log: Log): void {
  for (const { stop } of parts.toReversed()) void attempt(stop, log);
}

/** One after the other, the last one first: whoever came later may need those before it. */
export async function closeParts(parts: readonly Ends[], log: Log): Promise<void> {
  for (const { close } of parts.toReversed()) await within(CLOSE_MS, attempt(close, log));
}

/** For a program that fails while it still puts its parts together. */
export async function endParts(parts: readonly Ends[], log: Log): Promise<void> {
  stopParts(parts, log);
  await closeParts(parts, log);
}
