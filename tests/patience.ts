/** Helps tests on a busy machine: they wait for what must come, and measure work in place of time. */
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';

/** How long a test waits before it fails and says for what it has waited. */
export const PATIENCE_MS = 4 * 60_000;

const QUICK_TURNS = 500;

/** Waits until `find` gives a value that counts as true, and resolves with that. */
export async function until<T>(
  find: () => T | Promise<T>,
  what = String(find),
): Promise<Exclude<T, false | null | undefined>> {
  const end = performance.now() + PATIENCE_MS;
  for (let turn = 0; performance.now() < end; turn++) {
    const found = await find();
    if (found) return found as Exclude<T, false | null | undefined>;
    await (turn < QUICK_TURNS ? nextTurn() : pause(5));
  }
  throw new Error(`never came: ${what}`);
}

/** The processor time that the work took in this process. Other programs don't change it. */
export async function cpuMs(work: () => unknown): Promise<number> {
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}

/** A host name that takes many seconds to parse, for code that doesn't look at its length first. */
export const slowHost = (): string =>
  Array.from({ length: 150_000 }, (_, n) => String.fromCodePoint(0x4e00 + ((n * 7919) % 20_000))).join('');
