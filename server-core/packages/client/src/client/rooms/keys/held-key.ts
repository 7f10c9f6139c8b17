/** What a device knows of one key of a room or closed section, and which of two it keeps for an epoch. */

/** Stands for the wrapper of a key that the homeserver holds itself. Only a public channel is written under it. */
export const FROM_SERVER = 'server';

export interface HeldKey {
  /** 64 hex digits. */
  readonly hex: string;
  /** The identity key that wrapped it, or `FROM_SERVER`. Empty: nobody can tell; absent: an own device gave it. */
  readonly by?: string | undefined;
  /** Which other user has given it. Null where that needs no proof; absent as long as it does: nothing is sent under the key. */
  readonly maker?: string | null | undefined;
  /**
   * Whoever got a new root before this time may have the key: mostly when it was made. 0: nobody says, as for keys from older
   * clients; infinite when the homeserver itself has told it.
   */
  readonly newUntil: number;
  /**
   * "good": it has opened something, or was made here. "doubtful": it has failed and never opened anything, as any participant
   * of a shared-key group may have given it. "refused": given by nobody who may.
   */
  readonly state: 'new' | 'good' | 'doubtful' | 'refused';
}

/** The identity key that is still to be proven an issuer's. */
export const unprovenWrapper = (key: HeldKey | null): string | null =>
  key && key.maker === undefined ? (key.by ?? '') : null;

/** A held key stays unless it is known to be of no use. */
export function better(held: HeldKey | null, given: HeldKey): HeldKey {
  if (!held) return given;
  const isOtherWrap = held.by !== given.by;
  if (held.state === 'refused' && isOtherWrap) return given;
  if (held.hex !== given.hex) return held.state === 'doubtful' ? given : held;
  // Two who give the same key are not both wrong.
  const isConfirmed = held.state === 'doubtful' && isOtherWrap;
  return {
    ...held,
    ...(isConfirmed && { by: given.by, state: 'new' }),
    ...(given.maker !== undefined && { maker: given.maker ?? held.maker ?? null }),
    ...(given.by === FROM_SERVER && { newUntil: given.newUntil }),
  };
}

/** A text that nobody can read says nothing against a key that has opened others. */
export function afterTry(held: HeldKey, hasOpened: boolean): HeldKey {
  if (hasOpened) return held.state === 'refused' ? held : { ...held, state: 'good' };
  return held.state === 'good' ? held : { ...held, state: 'doubtful' };
}
