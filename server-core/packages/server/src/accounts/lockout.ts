/** Bounds guessing at credentials: wrong tries lock until fifteen minutes after the first, and the checks take turns. */
import { BoundedMap, createShares } from '@tarvesk/basics';

/** Wrong tries are counted for whoever makes them, and for the name that they are about. */
export interface Lock {
  readonly by: 'caller' | 'name';
  readonly key: string;
}

/** Many networks together may try a name more often: else one of them could lock its owner out. */
const MOST_TRIES = { caller: 10, name: 200 } as const;
const WINDOW_MS = 15 * 60_000;
const MAX_KEYS = 50_000;
/** Of one network: a whole school may sign in at once, which takes half a minute. */
const MAX_WAITING = 500;

export function createLockout(now: () => number) {
  // The window starts at the first failure, so a record is never set again, only counted up.
  const counts = () => new BoundedMap<string, { n: number }>({ max: MAX_KEYS, ttlMs: WINDOW_MS, now });
  // Each kind has its own: strangers must not push out the names by using many addresses.
  const failures = { caller: counts(), name: counts() };
  return {
    authLocked: ({ by, key }: Lock): boolean => (failures[by].get(key)?.n ?? 0) >= MOST_TRIES[by],
    authFail({ by, key }: Lock) {
      const record = failures[by].get(key);
      if (record) record.n++;
      else failures[by].set(key, { n: 1 });
    },
    /** Whatever hashes a secret waits here for its turn. The owner is a user who is signed in, or a network. */
    // The file system and the database work in the same four threads.
    inTurn: createShares({ perOwner: 1, total: 2, waitingPerOwner: MAX_WAITING }),
  };
}

export type Lockout = ReturnType<typeof createLockout>;
