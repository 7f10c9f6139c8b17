/** What a device knows of one key of a room or closed section, and which of two it keeps for an epoch. */

/** Stands in `by` for a key that the homeserver holds itself. Texts are written under it only in a public channel. */
export const FROM_SERVER = 'server';

export interface HeldKey {
  /** 64 hex digits. */
  readonly hex: string;
  /** The identity key of the user who wrapped the key, or `FROM_SERVER`. Empty: unknown. Absent: an own device gave it. */
  readonly by?: string | undefined;
  /** The user who has given the key; null: this one. Absent while that isn't proven: then no text is written under it. */
  readonly maker?: string | null | undefined;
  /**
   * Contacts whose account keys changed before this time may have the key. Mostly it is the time when the key was made.
   * 0: unknown, as for keys from older clients. Infinite: the homeserver itself holds the key.
   */
  readonly newUntil: number;
  /**
   * "good": the key has opened a text, or was made here. "doubtful": it has failed at every text so far, and may be a
   * wrong one. "refused": the user who gave it had no right to.
   */
  readonly state: 'new' | 'good' | 'doubtful' | 'refused';
}

/** The identity key of the user who wrapped a key, while nobody has found out who that is. Null for a proven key. */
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
