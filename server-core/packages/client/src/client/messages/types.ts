/** The members that send messages and receipts, and tell whether a peer still exists. */

import type { ErrorCode } from '@tarvesk/basics';
import type { Fields, GoneCode } from '@tarvesk/wire';
import type { Device } from '../devices/types.ts';
import type { Envelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Inner } from '../types/inner.ts';
import type { Stamps } from './stamps.ts';
import type { TextParts } from './text-inner.ts';

export interface SendTarget {
  /** Null: the account has no devices, and the message is sealed for the account itself. */
  deviceId: string | null;
  bundle: Device['bundle'] | null;
}

export interface SendResult {
  msgId: string;
  /** The recipient's homeserver has the message. */
  delivered: boolean;
  /** The own homeserver goes on trying; a `delivery-status` event comes when it gives up. */
  queued: boolean;
  stale?: true;
  gone?: GoneCode;
  deletedAt?: unknown;
  diedOn?: unknown;
  unreachable?: true;
  /**
   * Why the message was neither delivered nor queued. "key-changed": the user first has to accept the peer's new root
   * key.
   */
  reason?: ErrorCode;
  /** The text of the failure, beside its code in `reason`. */
  error?: string;
}

export interface PeerState {
  state: string;
  deletedAt?: unknown;
  diedOn?: unknown;
  stale?: true;
}

export type SendOptions = Pick<TextParts, 'silent' | 'reply' | 'fwd'>;

/** The members that host apps call. */
export interface MessagesMembers {
  /** Resolves also when nothing was sent: look at `delivered`, `queued` and `reason`. Raises when the peer's account has ended. */
  send(peerId: string, text: string, preview?: unknown, options?: SendOptions | null): Promise<SendResult>;
  /** Sends a text under the host's own id, so that the peer shows a repeated try once. Raises when nothing was sent. */
  sendTextWithId(
    peerId: string,
    msgId: string,
    text: string,
    preview?: unknown,
    options?: SendOptions | null,
  ): Promise<SendResult>;
  /** "ok", "unreachable", "unknown", or why the account is gone. */
  peerState(peerId: string, options?: { fresh?: boolean }): Promise<PeerState>;
  peerStates(ids: readonly string[], options?: { fresh?: boolean }): Promise<Record<string, PeerState>>;
  sendReceipt(to: string, msgIds: readonly string[], status: 'received' | 'read'): Promise<Fields | null>;
  /** Tells the sender that the user has read these messages. */
  markRead(peerId: string, msgIds: readonly string[], options?: { now?: boolean }): Promise<Fields | null>;
  /** Sends at once what `markRead` collects, for example before the app sleeps. */
  flushReads(): Promise<void>;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface Messages {
  readonly stamps: Stamps;

  targetsFor(userId: string, maxAgeMs?: number): Promise<SendTarget[]>;
  ensureSession(userId: string, deviceId: string | null, bundle: SendTarget['bundle']): Promise<void>;
  encrypt(addr: string, plaintext: string): Pick<Envelope, 'type' | 'payload' | 'handshake'>;
  /**
   * Seals an object for a user's devices, and writes `msgId` and `sts` into it. `unstamped`: no `sts`, since nobody
   * knows yet when it will be sent. `roomId`: the group that the envelopes are sent to. `isNew`: a message of this
   * moment is sealed for the known devices, and `isReadable` tells later whether the present ones can read it.
   */
  envelopesFor(
    peerId: string,
    obj: Inner,
    options?: { devMaxAgeMs?: number; unstamped?: boolean; roomId?: string; isNew?: boolean } | null,
  ): Promise<{ msgId: string; envs: Envelope[]; isReadable?: () => Promise<boolean> }>;
  sendObject(
    peerId: string,
    obj: Inner,
    /** `mustArrive`: if nothing was sent, the outbox repeats the object, since the host doesn't. */
    options?: { redeliver?: boolean; mustArrive?: boolean } | null,
  ): Promise<SendResult>;
  setPeerState(peerId: string, state: PeerState): void;
  /** Sends a message by `work`, with its upload if it has one. `afterSending` waits for the end of that. */
  whileSending<Result extends Partial<SendResult>>(
    msgId: string,
    work: () => Promise<Result>,
  ): Promise<Result>;
  /** Waits until a message is sent, so that an edit follows it. Fails if the message did; the host then repeats both. */
  afterSending(msgId: string): Promise<void>;

  confirm(event: ClientEvent): void;
  flushConfirmations(): void;
}
