/**
 * Bounds guessing at secrets, and lets the checks take turns.
 *
 * Ten wrong tries at a name lock it for the rest of a quarter of an hour, and so do 300 from one address, which a whole school may
 * share. A user who has been signed in at a network has ten tries of his own there: else any stranger could keep him out.
 */
import { BoundedMap, createTurns, DAY_MS, type Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { tokHash } from './tokens.ts';

type Secret = 'password' | 'phrase' | 'invite' | 'own';

/** Who tries (a network, or a user who is signed in), and at which secret. */
export interface Guess {
  readonly by: Owner;
  readonly secret: Secret;
  /** Whose secret it is; of one's own, the login from which it is tried. */
  readonly userId: string;
}

const MOST_AT_NAME = 10;
const MOST_FROM_ADDRESS = 300;
const WINDOW_MS = 15 * 60_000;
const MAX_KEYS = 100_000;
const KNOWN_MS = 90 * DAY_MS;

export const guessFrom = (address: string, secret: Secret, userId: string): Guess => ({
  by: networkOf(address),
  secret,
  userId,
});

/** Where a network's tries wait: who floods the line of one name must not keep his neighbours from signing in. */
export const lineOf = ({ by, userId }: Guess): Owner => [...by, userId];

/** Each login has turns and tries of its own: neither a stranger nor a thief who is signed in uses up the owner's. */
export const loginPath = (userId: string, token: string): Owner => [userId, tokHash(token)];
export function ownGuess(userId: string, token: string): Guess {
  const by = loginPath(userId, token);
  return { by, secret: 'own', userId: by.join(' ') };
}

export function createLockout(now: () => number) {
  // The window starts at the first failure, so a record is never set again, only counted up.
  const failures = new BoundedMap<string, { n: number }>({ max: MAX_KEYS, ttlMs: WINDOW_MS, now });
  const known = new BoundedMap<string, true>({ max: MAX_KEYS, ttlMs: KNOWN_MS, now });
  // One home may have all of a /48.
  const placeOf = ({ by: [network], userId }: Pick<Guess, 'by' | 'userId'>): string => `${network} ${userId}`;

  /** What a wrong try counts for, with the number that locks it. Each secret counts by itself. */
  function countsOf(guess: Guess): Map<string, number> {
    const { by, secret, userId } = guess;
    const place = placeOf(guess);
    if (secret === 'own' || known.has(place)) return new Map([[`${secret} there ${place}`, MOST_AT_NAME]]);
    return new Map([
      [`${secret} name ${userId}`, MOST_AT_NAME],
      [`${secret} address ${by.at(-1)}`, MOST_FROM_ADDRESS],
    ]);
  }

  return {
    isLocked: (guess: Guess): boolean =>
      [...countsOf(guess)].some(([key, most]) => (failures.get(key)?.n ?? 0) >= most),
    fail(guess: Guess): void {
      for (const key of countsOf(guess).keys()) {
        const record = failures.get(key);
        if (record) record.n++;
        else failures.set(key, { n: 1 });
      }
    },
    /** The user is signed in at this address. */
    noteUse: (userId: string, address: string): void =>
      void known.set(placeOf({ by: networkOf(address), userId }), true),
    /** Whatever hashes a secret waits here for its turn. The owner is a login, or a name at a network. */
    // The file system and the database work in the same four threads.
    inTurn: createTurns({ places: 2, maxWaiting: 10_000 }),
  };
}

export type Lockout = ReturnType<typeof createLockout>;
