/**
 * Bounds guessing at secrets, and lets the checks take turns.
 *
 * Ten wrong tries at a name lock it for the rest of a quarter of an hour. So do 300 from one address, which a whole
 * school may share. A user who has been signed in at a network has ten tries of his own there: else any stranger could
 * keep him out.
 */
import { BoundedMap, createTurns, DAY_MS, type Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { tokHash } from './tokens.ts';

type Secret = 'password' | 'phrase' | 'invite' | 'own';

/** One try at a secret. For 'own', a signed-in user proves his own password. */
export interface Guess {
  readonly by: Owner;
  readonly secret: Secret;
  /** The user whose secret is tried. For 'own' it names the login as well. */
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

/**
 * The line in which a try waits for its turn. Each name has its own in each network: a flood of tries at one name must
 * not keep the neighbours from signing in.
 */
export const lineOf = ({ by, userId }: Guess): Owner => [...by, userId];

/**
 * Each login has a line and ten tries of its own. Nobody else, not even a thief who is signed in, can use up the
 * owner's.
 */
export const loginPath = (userId: string, token: string): Owner => [userId, tokHash(token)];
export function ownGuess(userId: string, token: string): Guess {
  const by = loginPath(userId, token);
  return { by, secret: 'own', userId: by.join(' ') };
}

export function createLockout(now: () => number) {
  // A record is never set again, only counted up: its 15 minutes begin with the first failure.
  const failures = new BoundedMap<string, { n: number }>({ max: MAX_KEYS, ttlMs: WINDOW_MS, now });
  const known = new BoundedMap<string, true>({ max: MAX_KEYS, ttlMs: KNOWN_MS, now });
  // One home may have a whole /48 of IPv6 addresses, so the widest network stands for the place.
  const placeOf = ({ by: [network], userId }: Pick<Guess, 'by' | 'userId'>): string => `${network} ${userId}`;

  /** The counters of a wrong try, with the number that locks each. Passwords, phrases and invite codes count apart. */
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
    /** Notes that a signed-in user has called from this address. */
    noteUse: (userId: string, address: string): void =>
      void known.set(placeOf({ by: networkOf(address), userId }), true),
    /**
     * Hashing a password waits here for its turn. Only two run at once, since files and the database use the same four
     * threads.
     */
    inTurn: createTurns({ places: 2, maxWaiting: 10_000 }),
  };
}

export type Lockout = ReturnType<typeof createLockout>;
