/** The sign-in lockout: ten failures of one key lock it until fifteen minutes after the first. */
import { BoundedMap } from '@tarvesk/basics';
import type { Lockout } from './types.ts';

const MAX_FAILURES = 10;
const WINDOW_MS = 15 * 60_000;
const MAX_KEYS = 50_000;

export function createLockout(now: () => number): Lockout {
  // The window starts at the first failure, so a record is never set again, only counted up.
  const failures = new BoundedMap<string, { n: number }>({ max: MAX_KEYS, ttlMs: WINDOW_MS, now });
  return {
    authLocked: (key) => (failures.get(key)?.n ?? 0) >= MAX_FAILURES,
    authFail(key) {
      const record = failures.get(key);
      if (record) record.n++;
      else failures.set(key, { n: 1 });
    },
  };
}
