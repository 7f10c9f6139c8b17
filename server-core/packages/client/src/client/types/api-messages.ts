/** Sending: fan-out, resends, held messages, receipts, edits and chat actions. */
import type { Json } from '../../util/read.ts';
import type { Timer } from '../../util/timers.ts';
import type { Device } from './api-devices.ts';
import type { Envelope, OuterType } from './envelope.ts';
import type { ClientEvent } from './events.ts';
import type { AttachmentInner, AttachmentRecord, Inner } from './inner.ts';

/**
 * One place to send to. `_targetsFor` gives a list of these for one user, and both members may be
 * null, so neither can be used as a key or for a new session without a check.
 */
export interface SendTarget {
  /** Null: an account without a device registry. */
  deviceId: string | null;
  bundle: Device['bundle'] | null;
}

export type GoneCode = 'no-such-user' | 'user-deleted' | 'user-memorial';

/**
 * `queued` is not the end of the story: a later `delivery-status` event names the same `msgId` as
 * "stale", "expired" or "gone" if it gets stuck. The flags typed `true` are absent when they don't
 * apply, never false, so test them for truth and don't compare with false.
 */
export interface SendResult {
  msgId: string;
  delivered: boolean;
  queued: boolean;
  stale?: true;
  gone?: GoneCode;
  deletedAt?: unknown;
  diedOn?: unknown;
  unreachable?: true;
}

/**
 * `state` is a plain string, not a `GoneCode`: the compiler reports no misspelt comparison here,
 * and a switch over it needs a default.
 */
export interface PeerState {
  state: string;
  deletedAt?: unknown;
  diedOn?: unknown;
  stale?: true;
}

export interface SendOptions {
  silent?: boolean;
  /** A description of the quoted message; cut into shape by the library. */
  reply?: unknown;
  fwd?: unknown;
}

export interface ResendOptions {
  sts?: number;
  redeliver?: boolean;
}

export interface EditOptions {
  sec?: string;
}

/**
 * Read receipts that wait to go out together. `res` hands over the reply, which may be null.
 * Dropping an entry while `res` is set would leave whoever waits for that reply waiting for good.
 */
export interface ReadQueue {
  ids: string[];
  t: Timer | null;
  p: Promise<Json | null> | null;
  res: ((reply: Json | null) => void) | null;
}

export interface MessagesApi {
  /**
   * The values carry `_at` on top of the state, but `_peerStateSet` takes a state without it.
   * Write through that method, so that the time is not forgotten.
   */
  _pst: Map<string, PeerState & { _at: number }>;
  /**
   * A set for each key, so an id that is added twice is held once.
   */
  _readSent: Map<string, Set<string>>;
  _readQ: Map<string, ReadQueue>;
  _ackBuf: Map<string, Set<string>>;

  _addr(userId: string, deviceId?: string | null): string;
  _targetsFor(userId: string, maxAgeMs?: number): Promise<SendTarget[]>;
  _ensureAddrSession(userId: string, deviceId: string | null, bundle: SendTarget['bundle']): Promise<void>;
  /**
   * Returns no promise, so it cannot wait for a session to be set up. That is the asynchronous
   * work of `_ensureAddrSession`, to be awaited before. The result is only a part of an envelope:
   * the caller adds the routing fields.
   */
  _encryptForAddr(addr: string, plaintext: string): Pick<Envelope, 'type' | 'payload' | 'handshake'>;
  /** Writes `msgId` and `sts` into the object. */
  _envelopesFor(
    peerId: string,
    obj: Inner,
    outerType: OuterType,
    options?: { devMaxAgeMs?: number } | null,
  ): Promise<{ msgId: string; envs: Envelope[] }>;
  _sendWrapped(
    peerId: string,
    obj: Inner,
    outerType?: OuterType,
    options?: ResendOptions | null,
  ): Promise<SendResult>;
  /**
   * The caller learns the id only from the result. A host that wants to store the message before
   * it is sent picks the id itself and calls `sendTextWithId`.
   */
  send(peerId: string, text: string, preview?: unknown, options?: SendOptions | null): Promise<SendResult>;
  sendTextWithId(
    peerId: string,
    msgId: string,
    text: string,
    preview?: unknown,
    options?: SendOptions | null,
  ): Promise<SendResult>;
  peerState(peerId: string, options?: { fresh?: boolean }): Promise<PeerState>;
  peerStates(ids: readonly string[], options?: { fresh?: boolean }): Promise<Record<string, PeerState>>;
  _peerStateSet(peerId: string, state: PeerState): void;

  /**
   * Takes the old id, as the "expired" state of `delivery-status` demands. That event brings only
   * ids, so the host must supply the text again.
   */
  resendText(
    peerId: string,
    msgId: string,
    body: string,
    preview?: unknown,
    options?: ResendOptions | null,
  ): Promise<SendResult>;
  /**
   * Unlike `resendText`, this may resolve with null, so check the result before reading
   * `delivered`. A null `att` is accepted as well.
   */
  resendAtt(
    peerId: string,
    msgId: string,
    att: AttachmentRecord | null,
    options?: ResendOptions | null,
  ): Promise<SendResult | null>;
  _attResendMeta(
    msgId: string,
    att: AttachmentRecord | null,
    options?: ResendOptions | null,
  ): AttachmentInner | null;
  resendRoomText(
    roomId: string,
    peerId: string,
    msgId: string,
    body: string,
    options?: (ResendOptions & { preview?: unknown; reply?: unknown; mentions?: unknown }) | null,
  ): Promise<{ sent: number; msgId?: string }>;
  resendRoomAtt(
    roomId: string,
    peerId: string,
    msgId: string,
    att: AttachmentRecord | null,
    options?: ResendOptions | null,
  ): Promise<{ sent: number; msgId?: string }>;
  _resendRoomInner(roomId: string, peerId: string, inner: Inner): Promise<{ sent: number; msgId?: string }>;
  ensureMedia(att: AttachmentRecord | null, options?: { delayMs?: number }): Promise<boolean>;
  federateMedia(mediaId: string, toDomain: string): Promise<Json>;
  pushStatus(mediaId: string): Promise<Json>;
  mediaHead(att: AttachmentRecord | null): Promise<Json>;

  /**
   * `options` has no default in the type: pass at least `{}`. The resulting `id` is unknown, while
   * `cancelScheduled` wants a string, so narrow it before passing it on.
   */
  scheduleText(
    peerId: string,
    text: string,
    options: {
      at?: number;
      mode?: 'time' | 'online';
      silent?: boolean;
      preview?: unknown;
      msgId?: string | null;
      id?: string | null;
      reply?: unknown;
    },
  ): Promise<{ id: unknown; msgId: string; at: unknown; mode: unknown }>;
  listScheduled(): Promise<Json[]>;
  cancelScheduled(id: string): Promise<boolean>;
  sealTimeLock(
    peerId: string,
    text: string,
    unlockAt: number,
    options?: { preview?: unknown } | null,
  ): Promise<{ msgId: string; unlockAt: number; createdAt: number; schedId: string }>;
  /**
   * Takes the `msgId` that `sealTimeLock` returned, not its `schedId`. Both are strings, so the
   * compiler doesn't notice a mix-up.
   */
  cancelTimeLock(msgId: string): Promise<boolean>;

  /**
   * "server", the third status of the `receipt` event, cannot be sent from here: it tells how far
   * the homeserver got, not the app.
   */
  sendReceipt(to: string, msgIds: readonly string[], status: 'received' | 'read'): Promise<Json | null>;
  markRead(peerId: string, msgIds: readonly string[], options?: { now?: boolean }): Promise<Json | null>;
  flushReads(): Promise<void>;
  /**
   * Returns nothing to wait for, so a caller cannot tell from it whether an acknowledgement has
   * gone out.
   */
  _maybeAck(event: ClientEvent | null): void;
  _flushAcks(): void;

  pinDirect(
    peerId: string,
    targetMsgId: string,
    options?: { unpin?: boolean; from?: string | null },
  ): Promise<SendResult & { at: number }>;
  reactDirect(peerId: string, targetMsgId: string, emoji: string, on: boolean): Promise<SendResult>;
  reactPaidDirect(peerId: string, targetMsgId: string, amount: number): Promise<unknown>;
  editText(
    peerId: string,
    msgId: string,
    newText: string,
    preview?: unknown,
  ): Promise<{ msgId: string; editedAt: number }>;
  editRoom(
    roomId: string,
    msgId: string,
    newText: string,
    preview?: unknown,
    options?: EditOptions | null,
  ): Promise<{ roomId: string; msgId: string; editedAt: number }>;
  /**
   * Has the same parameters and result as `editRoom`, so calling the wrong one of the two compiles
   * without complaint.
   */
  editChannel(
    roomId: string,
    msgId: string,
    newText: string,
    preview?: unknown,
    options?: EditOptions | null,
  ): Promise<{ roomId: string; msgId: string; editedAt: number }>;
  editMessage(
    chat: { id: string; kind?: string; type?: string },
    msgId: string,
    newText: string,
    preview?: unknown,
    options?: EditOptions | null,
  ): Promise<{ msgId: string; editedAt: number }>;
  /**
   * The order of the last two matters, as both are strings. For a room, write `deleteMessage('m1',
   * null, 'r1')`; `deleteMessage('m1', 'r1')` compiles too, but passes the room's id as `peer`.
   */
  deleteMessage(msgId: string, peer?: string | null, roomId?: string | null): Promise<Json>;
  deleteMedia(mediaId: string): Promise<Json>;
}
