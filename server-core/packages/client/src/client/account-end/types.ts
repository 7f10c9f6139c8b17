/** How an account ends, and what its owner settles for the time after. */
import type { Fields } from '@tarvesk/wire';
import type { PasswordOptions } from '../account/types.ts';

export interface RoomWish {
  roomId: string;
  /** A room goes only when nobody can inherit it. */
  action: 'transfer' | 'auto' | 'delete';
  /** The new owner. */
  to?: string;
}

export interface DeletionPlan extends PasswordOptions {
  rooms?: readonly RoomWish[];
  /** Rooms on other homeservers, which yours does not know. */
  remoteRooms?: readonly string[];
}

export type TrusteeAction =
  'accept' | 'decline' | 'alive' | 'unknown' | 'confirm' | 'execute' | 'sealed' | 'fix-died-on';

export interface SealedLetterResult {
  ok: true;
  at: number;
  /** How many characters of the letter the heir will read; fewer than were given when it was too long. */
  kept: number;
  /** Whether there is a history backup that the heir can open with it; null: the homeserver did not say. */
  archive: boolean | null;
}

export interface OpenedLetter {
  /** Null: the owner left none. */
  letter: string | null;
  hasArchive: boolean;
  from?: string;
  at?: number | null;
  /** False: nothing proves that the owner wrote it. Clients of earlier versions did not sign their letters. */
  isSigned?: boolean;
}

/** Refusals are the homeserver's, as `RequestError`, with its text and often a code. */
export interface AccountEndMembers {
  /** The account is deleted after a time in which every device of the owner can take that back. */
  requestAccountDeletion(password: string, plan?: DeletionPlan): Promise<Fields>;
  cancelAccountDeletion(): Promise<Fields>;
  accountDeletionStatus(): Promise<Fields>;
  /** He is shut out at once. His data goes `at` that time, which lies a day ahead where this login is younger than a day. */
  adminDeleteUser(userId: string): Promise<Fields>;

  legacyGet(): Promise<Fields>;
  /** `trustees`, `silenceMonths`, `mode`, `give`, `adminHeir` and `remoteRooms`. */
  legacySet(settings?: Fields): Promise<Fields>;
  legacyOff(): Promise<Fields>;
  /** The owner's silence does not count until then; 0 ends that. */
  legacyAway(until?: number): Promise<Fields>;
  /** Writes to the heir a letter that nobody else can read. */
  legacySeal(
    heirId: string,
    letter: string,
    options?: { includeArchive?: boolean },
  ): Promise<SealedLetterResult>;
  legacyClearSeal(): Promise<Fields>;
  /** What owners have entrusted to this user. */
  legacyDuties(): Promise<Fields[]>;
  /** `execute` and `fix-died-on` take `diedOn`, the day as "YYYY-MM-DD". */
  legacyRespond(owner: string, action: TrusteeAction, extra?: { diedOn?: string }): Promise<Fields>;
  legacyOpenSealed(owner: string): Promise<OpenedLetter>;
  /**
   * The history that the owner backed up last, in the form in which the owner's host gave it. With a letter that isn't signed
   * only after `legacyOpenSealed` has shown that since the start; else it raises the code "untrusted".
   */
  legacyRestoreArchive(owner: string): Promise<unknown>;
  /** Stops the hand-over of administrator's rights, not the rest. */
  adminLegacyVeto(owner: string): Promise<Fields>;
}
