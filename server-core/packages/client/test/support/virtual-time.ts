/** A clock on which hours pass in a moment: it goes on to the next timer once everything before that is done. */
interface Timer {
  at: number;
  readonly job: () => void;
  readonly everyMs?: number;
}

const BEGUN_AT = Date.UTC(2030, 0);
const immediately = setImmediate;
const timers = new Map<number, Timer>();
let [time, ids] = [0, 0];

function start(job: () => void, ms = 0, everyMs?: number): number {
  timers.set(++ids, { at: time + Math.max(1, ms), job, ...(everyMs && { everyMs }) });
  return ids;
}
const stop = (id: number): void => void timers.delete(id);

/** From then on this process has no other. What was still to come never does. */
export function takeTheClock(): void {
  timers.clear();
  Object.assign(globalThis, {
    setTimeout: (job: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
      start(() => job(...args), ms),
    setInterval: (job: () => void, ms: number) => start(job, ms, ms),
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
    let next: [number, Timer] | undefined;
    for (const entry of timers) if (entry[1].at <= (next?.[1].at ?? end + 1) - 1) next = entry;
    if (!next) break;
    const [id, timer] = next;
    time = Math.max(time, timer.at);
    if (timer.everyMs) timer.at = time + timer.everyMs;
    else stop(id);
    timer.job();
    await new Promise((resolve) => immediately(resolve));
  }
  time = end;
}
