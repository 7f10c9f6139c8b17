/** What a device knows of one key of a room or closed section, and which of two it keeps for an epoch. */

/** Stands for the wrapper of a key that the homeserver holds itself. Only a public channel is written under it. */
export const FROM_SERVER = 'server';

export interface HeldKey {
  /** 64 hex digits. */
  readonly hex: string;
  /** The identity key of the user who wrapped it, or `FROM_SERVER`. Empty: nobody can tell; absent: an own device gave it. */
  readonly by?: string | undefined;
  /** The other user who has given it; null for an own key. Absent while that is not proven: nothing is written under the key. */
  readonly maker?: string | null | undefined;
  /**
   * Mostly the time when it was made: contacts whose account keys changed before then may have it. 0: nobody knows, as for keys
   * from older clients. Infinite: the homeserver itself has told it.
   */
  readonly newUntil: number;
  /**
   * "good": it has opened a text, or was made here. "doubtful": it was tried and has never opened anything, so it may be a wrong
   * one. "refused": the user who gave it had no right to.
   */
  readonly state: 'new' | 'good' | 'doubtful' | 'refused';
}

/** The identity key on a wrap, as long as nobody has found out whose it is; null for a proven key. */
export const unprovenWrapper = (key: HeldKey | null): string | null =>
  key && key.maker === undefined ? (key.by ?? '') : null;

/** Which of two keys for the same epoch is kept. The held one stays unless it is known to be of no use. */
export function better(held: HeldKey | null, given: HeldKey): HeldKey {
  if (!held) return given;
  const isOtherWrap = held.by !== given.by;
  if (held.state === 'refused' && isOtherWrap) return given;
  if (held.hex !== given.hex) return held.state === 'doubtful' ? given : held;
  // A doubtful key that a second user gives as well is tried again.
  const isConfirmed = held.state === 'doubtful' && isOtherWrap;
  return {
    ...held,
    ...(isConfirmed && { by: given.by, state: 'new' }),
    ...(given.maker !== undefined && { maker: given.maker ?? held.maker ?? null }),
    ...(given.by === FROM_SERVER && { newUntil: given.newUntil }),
  };
}

/** A key that has opened a text stays good, whatever it fails on later: that may be a damaged text. */
export function afterTry(held: HeldKey, hasOpened: boolean): HeldKey {
  if (hasOpened) return held.state === 'refused' ? held : { ...held, state: 'good' };
  return held.state === 'good' ? held : { ...held, state: 'doubtful' };
}
