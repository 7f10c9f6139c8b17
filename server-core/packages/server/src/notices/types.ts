/** What travels between users beside messages. */
import type { Envelope } from '@tarvesk/wire';
import type { DeliveryResult } from '../delivery/index.ts';
import type { Receipt } from './joined-receipts.ts';

/** `gone`: nobody here holds the message. `affected`: how many users are told. */
export type DeleteOutcome =
  { ok: true; gone: true } | { ok: true; affected: number } | { ok: false; code: 403 };

export interface PurgeOutcome {
  /** History rows deleted. */
  removed: number;
  msgIds: string[];
  /** Media blobs deleted. */
  media: number;
  /** Everything of the chat up to this history position is gone. */
  seq: number;
  at: number;
}

/**
 * Receipts, invitations, edits, deletions and purges between users, here or on another homeserver.
 * The `route…` operations resolve once the notice is delivered, handed over or queued. What erases, or sets a period for
 * erasing, fails when it could be none of these.
 */
export interface Notices {
  routeReceipt(receipt: Receipt): Promise<void>;
  /** Before the server closes: what still waits to go out must reach the outbox. */
  receiptsSettled(): Promise<void>;
  deliverReceipt(receipt: Record<string, unknown>): Promise<void>;
  /** `by` is who invites: the user's own server asks whether the user lets him. */
  routeInvite(userId: string, room: object, by?: string): Promise<void>;
  deliverInvite(userId: string, room: object): void;
  /**
   * `as` is the user for whom a direct message is deleted: the notice is signed as this user's domain. With `author` only
   * his message goes.
   */
  routeDeletion(
    userId: string,
    msgId: string,
    roomId: string | null,
    as?: string,
    author?: string,
  ): Promise<void>;
  /** Asks the peer's server to delete a direct message, of which it may hold the only copy. */
  askToDelete(peer: string, msgId: string, requester: string): Promise<void>;
  deliverDeletion(userId: string, msgId: string, roomId: string | null): void;
  /** A deletion notice from another server; false when that server has no say over the user's copy. */
  acceptDeletion(
    userId: string,
    msgId: string,
    roomId: string | null,
    server: string,
    author?: unknown,
  ): boolean;
  /** Fails when the edit is neither stored nor waits for another server. */
  deliverEdit(envelope: Envelope): Promise<DeliveryResult> | DeliveryResult;
  /** Whether an edit would bring a message into a room from somebody who is not in it. */
  isFromOutside(edit: Envelope, byRoom?: boolean): Promise<boolean>;
  /** `roomBound` is set when only the room's home server vouches for the author. */
  editLocal(envelope: Envelope, options?: { roomBound?: boolean }): boolean;
  /**
   * Several messages may bear the id: `chat` is the room whose message is meant, or null for a direct one. Without it
   * all go that the requester may delete.
   */
  performDelete(msgId: string, requester: string, chat?: string | null): DeleteOutcome;
  /**
   * Without `from` no chat is purged, only what is listed. What came after `writtenAt` stays: the purge may have been
   * on its way for days.
   */
  purgeLocal(
    to: string,
    from: string | null,
    msgIds: readonly string[],
    mediaIds: readonly string[],
    options?: { self?: boolean; seqs?: readonly number[]; writtenAt?: number | null },
  ): Promise<PurgeOutcome>;
  purgeMedia(mediaIds: readonly unknown[]): number;
  routeConvPurge(
    to: string,
    from: string,
    msgIds: readonly string[],
    mediaIds: readonly string[],
  ): Promise<void>;
  routeMediaPurge(to: string, from: string, mediaIds: readonly string[]): Promise<void>;
  routeDmRetention(to: string, from: string, record: Record<string, unknown>): Promise<void>;
}
