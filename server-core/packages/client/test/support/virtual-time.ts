/** A clock on which hours pass in a moment: it goes on to the next timer once everything before that is done. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { isBusy } from './threads.ts';

/** Its timers come late while it is frozen, and never once it is dead. */
export interface App {
  isFrozen?: boolean;
  isDead?: boolean;
}
interface Timer {
  at: number;
  readonly job: () => void;
  readonly app: App | undefined;
  readonly everyMs: number;
  unref(): void;
}

const BEGUN_AT = Date.UTC(2030, 0);
const immediately = setImmediate;
const timers = new Set<Timer>();
let time = 0;

/** Whose code runs. */
export const apps = new AsyncLocalStorage<App | undefined>();

function start(job: () => void, ms = 0, everyMs = 0): Timer {
  const timer = { at: time + Math.max(1, ms), job, app: apps.getStore(), everyMs, unref() {} };
  timers.add(timer);
  return timer;
}
const stop = (timer: Timer): void => void timers.delete(timer);

/** From then on this process has no other. What was still to come never does. */
export function takeTheClock(): void {
  timers.clear();
  const starting =
    (isRepeated: boolean) =>
    (job: (...args: unknown[]) => void, ms = 1, ...args: unknown[]) =>
      start(() => job(...args), ms, isRepeated ? ms : 0);
  Object.assign(globalThis, {
    setTimeout: starting(false),
    setInterval: starting(true),
    clearTimeout: stop,
    clearInterval: stop,
  });
  performance.now = () => time;
  Date.now = () => BEGUN_AT + time;
}

export const pause = (ms: number): Promise<void> => new Promise((resolve) => start(resolve, ms));

export async function pass(ms: number): Promise<void> {
  const end = time + ms;
  for (;;) {
    do await new Promise((resolve) => immediately(resolve));
    while (isBusy());
    let next: Timer | undefined;
    for (const timer of timers) {
      if (timer.app?.isDead) stop(timer);
      else if (!timer.app?.isFrozen && timer.at <= (next?.at ?? end + 1) - 1) next = timer;
    }
    if (!next) break;
    time = Math.max(time, next.at);
    if (next.everyMs) next.at = time + next.everyMs;
    else stop(next);
    apps.run(next.app, next.job);
  }
  time = end;
}
