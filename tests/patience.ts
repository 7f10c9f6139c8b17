/** For tests on a busy machine, which is slow and not wrong: they wait for what must come, and measure work, not time. */
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';

/** Only so that a test which waits in vain can say for what. */
export const PATIENCE_MS = 4 * 60_000;

const QUICK_TURNS = 500;

/** Resolves with the first value that counts as true. */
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

/** The processor time of this process that the work took. What other programs take meanwhile doesn't count. */
export async function cpuMs(work: () => unknown): Promise<number> {
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}

/** A host that takes many seconds to read in an address, for whoever doesn't look at its length first. */
export const slowHost = (): string =>
  Array.from({ length: 150_000 }, (_, n) => String.fromCodePoint(0x4e00 + ((n * 7919) % 20_000))).join('');
