/**
 * Bounds guessing at secrets, and lets the checks take turns.
 *
 * Ten wrong tries at a name lock it for the rest of a quarter of an hour. An address is locked after 300, since a whole
 * school may share it. Where a user has been signed in before, he has ten tries of his own, so that strangers can't
 * lock him out.
 */
import { BoundedMap, createTurns, DAY_MS, type Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { tokHash } from './tokens.ts';

type Secret = 'password' | 'phrase' | 'invite' | 'own';

/** One try at a secret. With 'own', a user who is signed in proves his password once more. */
export interface Guess {
  readonly by: Owner;
  readonly secret: Secret;
  /** The user whose secret is tried. With 'own', his login is named as well. */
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
 * The line in which a try waits for its turn. Each name has a line of its own in each network, so that many tries at
 * one name don't keep the neighbours from signing in.
 */
export const lineOf = ({ by, userId }: Guess): Owner => [...by, userId];

/** Each login has a line and ten tries of its own. A thief who is signed in can't use up those of the owner. */
export const loginPath = (userId: string, token: string): Owner => [userId, tokHash(token)];
export function ownGuess(userId: string, token: string): Guess {
  const by = loginPath(userId, token);
  return { by, secret: 'own', userId: by.join(' ') };
}

export function createLockout(now: () => number) {
  // Further tries are counted in the first record, which is never stored anew. So its 15 minutes begin with the first
  // failure.
  const failures = new BoundedMap<string, { n: number }>({ max: MAX_KEYS, ttlMs: WINDOW_MS, now });
  const known = new BoundedMap<string, true>({ max: MAX_KEYS, ttlMs: KNOWN_MS, now });
  // The widest network of an address stands for the place, since one home may have a whole /48 of IPv6 addresses.
  const placeOf = ({ by: [network], userId }: Pick<Guess, 'by' | 'userId'>): string => `${network} ${userId}`;

  /**
   * The counters that a wrong try raises, and the number at which each of them locks. Passwords, phrases and invite
   * codes are counted apart.
   */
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
    /** Notes that the user is signed in at this address, where he then has ten tries of his own. */
    noteUse: (userId: string, address: string): void =>
      void known.set(placeOf({ by: networkOf(address), userId }), true),
    /** Passwords are hashed in turns, two at a time. Hashing shares four threads with files and the database. */
    inTurn: createTurns({ places: 2, maxWaiting: 10_000 }),
  };
}

export type Lockout = ReturnType<typeof createLockout>;
