/** What others use of the accounts. */
import type { Shares } from '@tarvesk/basics';

/** Wrong tries are counted for whoever makes them, and for the name that they are about. */
export interface Lock {
  readonly by: 'caller' | 'name';
  readonly key: string;
}

export interface Lockout {
  authLocked(lock: Lock): boolean;
  authFail(lock: Lock): void;
  /** Whatever hashes a secret waits here for its turn. The owner is a user who is signed in, or a network. */
  readonly inTurn: Shares;
}
