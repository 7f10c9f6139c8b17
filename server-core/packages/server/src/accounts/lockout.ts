/** Bounds guessing at secrets, and lets the checks take turns. */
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

/** Wrong tries in fifteen minutes. People mistype their own name's password, and many of them may share an address. */
const MOST = {
  /** Of one network at one name, and where that name has been used before: a neighbour there may be the one who guesses. */
  pair: 10,
  knownPair: 100,
  /** Of one address at all names, of the network around it, and of all at one name: none keeps out who has been there before. */
  address: 300,
  network: 5000,
  name: 100,
};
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
  const counts = () => new BoundedMap<string, { n: number }>({ max: MAX_KEYS, ttlMs: WINDOW_MS, now });
  // Each kind has its own: strangers must not push out the names by using many addresses.
  const failures = { pair: counts(), address: counts(), network: counts(), name: counts() };
  const known = new BoundedMap<string, true>({ max: MAX_KEYS, ttlMs: KNOWN_MS, now });

  // Each secret by itself: a school whose pupils try names that are taken, and so wrong passwords, goes on signing up.
  const keysOf = ({ by, secret, userId }: Guess) => ({
    // One home may have all of a /48.
    pair: `${secret} ${by[0]} ${userId}`,
    address: `${secret} ${by.join(' ')}`,
    network: `${secret} ${by[0]}`,
    name: `${secret} ${userId}`,
  });
  const knownKey = ({ by: [network], userId }: Pick<Guess, 'by' | 'userId'>): string =>
    `${network} ${userId}`;

  return {
    isLocked(guess: Guess): boolean {
      const keys = keysOf(guess);
      const isFull = (kind: keyof typeof keys, most = MOST[kind]) =>
        (failures[kind].get(keys[kind])?.n ?? 0) >= most;
      if (known.has(knownKey(guess))) return isFull('pair', MOST.knownPair);
      if (guess.secret === 'own') return isFull('pair');
      // A phrase can't be guessed: many strangers together would only keep out who has nothing else.
      const isWanted = guess.secret !== 'phrase' && isFull('name');
      return isWanted || isFull('pair') || isFull('address') || isFull('network');
    },
    fail(guess: Guess): void {
      for (const [kind, key] of Object.entries(keysOf(guess)) as [keyof typeof failures, string][]) {
        const record = failures[kind].get(key);
        if (record) record.n++;
        else failures[kind].set(key, { n: 1 });
      }
    },
    /** The user is signed in at this address. */
    noteUse: (userId: string, address: string): void =>
      void known.set(knownKey({ by: networkOf(address), userId }), true),
    /** Whatever hashes a secret waits here for its turn. The owner is a login, or a name at a network. */
    // The file system and the database work in the same four threads.
    inTurn: createTurns({ places: 2, maxWaiting: 10_000 }),
  };
}

export type Lockout = ReturnType<typeof createLockout>;
