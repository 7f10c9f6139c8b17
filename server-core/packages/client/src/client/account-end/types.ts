/** How an account ends, and what its owner settles for the time after. */
import type { Fields } from '@tarvesk/wire';
import type { PasswordOptions } from '../account/types.ts';

export interface RoomWish {
  roomId: string;
  /** What becomes of the room. Even with 'delete' it stays if somebody can inherit it. */
  action: 'transfer' | 'auto' | 'delete';
  /** The user who becomes the room's owner. */
  to?: string;
}

export interface DeletionPlan extends PasswordOptions {
  rooms?: readonly RoomWish[];
  /** The user's rooms on other homeservers. His own homeserver doesn't know them. */
  remoteRooms?: readonly string[];
}

export type TrusteeAction =
  'accept' | 'decline' | 'alive' | 'unknown' | 'confirm' | 'execute' | 'sealed' | 'fix-died-on';

export interface SealedLetterResult {
  ok: true;
  at: number;
  /** How many characters of the letter the heir will read. The rest of a very long one is cut off. */
  kept: number;
  /** Whether the heir can open a history backup with the letter. Null when the homeserver didn't say. */
  archive: boolean | null;
}

export interface OpenedLetter {
  /** The text of the letter. Null when the owner left none. */
  letter: string | null;
  hasArchive: boolean;
  from?: string;
  at?: number | null;
  /**
   * Whether the owner's signature proves that he wrote the letter. Clients of earlier versions did not sign letters.
   */
  isSigned?: boolean;
}

/**
 * How an account ends. A call that the homeserver refuses raises a `RequestError` with the homeserver's text, and often
 * a code.
 */
export interface AccountEndMembers {
  /**
   * Asks for the deletion of the account. It waits for some days, and until then each of the user's devices can take
   * the request back.
   */
  requestAccountDeletion(password: string, plan?: DeletionPlan): Promise<Fields>;
  cancelAccountDeletion(): Promise<Fields>;
  accountDeletionStatus(): Promise<Fields>;
  /** Deletes another user's account. He is signed out at once. */
  adminDeleteUser(userId: string): Promise<Fields>;

  legacyGet(): Promise<Fields>;
  /** Saves the settings: `trustees`, `silenceMonths`, `mode`, `give`, `adminHeir` and `remoteRooms`. */
  legacySet(settings?: Fields): Promise<Fields>;
  legacyOff(): Promise<Fields>;
  /** Says until when the owner is away, so that his silence doesn't count. 0 ends the absence. */
  legacyAway(until?: number): Promise<Fields>;
  /** Writes to the heir a letter that nobody else can read. */
  legacySeal(
    heirId: string,
    letter: string,
    options?: { includeArchive?: boolean },
  ): Promise<SealedLetterResult>;
  legacyClearSeal(): Promise<Fields>;
  /** Lists what owners have entrusted to this user as their trustee. */
  legacyDuties(): Promise<Fields[]>;
  /**
   * Answers an owner's homeserver as his trustee. `execute` and `fix-died-on` take `diedOn`, the day as "YYYY-MM-DD".
   */
  legacyRespond(owner: string, action: TrusteeAction, extra?: { diedOn?: string }): Promise<Fields>;
  legacyOpenSealed(owner: string): Promise<OpenedLetter>;
  /**
   * Gives the history that the owner backed up last, in the form in which the owner's host had given it. If the owner's
   * letter isn't signed, show it first with `legacyOpenSealed`: without that, this call raises the code "untrusted".
   */
  legacyRestoreArchive(owner: string): Promise<unknown>;
  /** Stops the hand-over of an owner's rights as an administrator. The rest of the legacy goes on. */
  adminLegacyVeto(owner: string): Promise<Fields>;
}
