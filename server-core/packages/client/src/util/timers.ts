/** Timers that do not keep the host's process alive unless asked to, and a real turn of the event loop. */
import { attempt } from './attempt.ts';

export interface Timer {
  stop(): void;
}

export interface TimerOptions {
  readonly keepAlive?: boolean;
}

type Job = () => unknown;

/** Browsers return a number here, Node an object that can be told not to hold the process. */
function release(handle: unknown, keepAlive: boolean): void {
  if (keepAlive || typeof handle !== 'object' || handle === null) return;
  if ('unref' in handle && typeof handle.unref === 'function') handle.unref();
}

export function after(ms: number, job: Job, { keepAlive = false }: TimerOptions = {}): Timer {
  const handle = setTimeout(attempt, ms, job);
  release(handle, keepAlive);
  return { stop: () => clearTimeout(handle) };
}

export function repeat(ms: number, job: Job, { keepAlive = false }: TimerOptions = {}): Timer {
  const handle = setInterval(attempt, ms, job);
  release(handle, keepAlive);
  return { stop: () => clearInterval(handle) };
}

export const sleep = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

/** Lets sockets and timers run before going on. */
export function nextTurn(): Promise<void> {
  if (typeof setImmediate === 'function') return new Promise((resolve) => setImmediate(resolve));
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
