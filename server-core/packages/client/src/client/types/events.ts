/** The one record by which the library tells its host what happened: a union by `kind`. */
import type { Fields, QueueKind } from '@tarvesk/wire';
import type { MediaKind } from '../media/kind.ts';
import type { RoomView } from '../rooms/room-view.ts';
import type { LoginRequest } from '../site-sign-in/login-request.ts';
import type { ReceivedEnvelope } from './envelope.ts';
import type { AttachmentRecord, Gift, LinkPreviewCard, ReplyRef, TimeLock } from './inner.ts';
import type { ArchiveMap } from './self-object.ts';

/** Members that any event may carry. */
interface EventCommon {
  from?: string | null;
  roomId?: string | null;
  msgId?: string | null;
  /** The event's place in the account's feed. */
  seq?: number;
  /** When the homeserver stored the event, ms. */
  at?: number | null;
  /** When the message was sent, by the homeserver's clock. */
  sts?: number | null;
  /** Why the message can't be read, for diagnostics. A later try may still succeed. */
  error?: string;
  /** The text of a channel's post that lacks its author's signature. Show it as one that somebody else may have written. */
  unsigned?: string;
  /** The post's number in the journal of its channel or group. */
  rseq?: number;
  sec?: string | null;
  /** Set on posts of groups that share a key: the author's signature was checked. */
  gk?: boolean;
  editedAt?: number | null;
  /** The message was sent while this device was away: the host shows it without a sound. */
  _catchup?: boolean;
  /** The event comes from another device of the user. */
  _self?: boolean;
  _selfReceipt?: boolean;
  _coalesced?: boolean;
}

/** One step of a call. Pass an offer to `acceptCall` as it is. */
export interface CallSignal {
  /** "offer", "answer" or "hangup". Signals of earlier calls may come as well: `callId` tells them apart. */
  event: string;
  callId: string;
  media: 'audio' | 'video';
  [field: string]: unknown;
}

/** A message as another device of the user has sent it. */
export interface SentCopy {
  /**
   * The kind of message. "text": the text is `body`. "att": the file is the event's `attachment`. Other kinds occur,
   * and an edit may have none.
   */
  t?: string;
  /** The id by which everybody else knows the message. The event's own id may be another. */
  msgId?: string;
  body?: string;
  sts?: number;
  [field: string]: unknown;
}

/** Members that never reach the host's callback. */
interface EventMarkers {
  _ignore?: boolean;
  /** Only on what `receive` returns: the envelope that did not open, and the queue item that brought it. */
  _env?: ReceivedEnvelope;
  _q?: [QueueKind, number];
  /** The message may open later. The epoch key or the key of the sender's device is still missing. */
  _ek?: boolean;
  /** No key will ever open the message. */
  _ekBad?: boolean;
}

interface Forwarded {
  /** The author of a post that somebody else has edited. The editor is `from`. */
  author?: string;
  fwdFrom?: string;
  fwdChat?: string | null;
}

interface TextFields extends Forwarded {
  text: string;
  preview?: LinkPreviewCard | null;
  silent?: boolean;
  reply?: ReplyRef | null;
  mentions?: string[] | null;
  tl?: TimeLock | null;
}

interface CommentFields extends Partial<TextFields> {
  ckind: string;
  thread: string;
  cid?: unknown;
  count?: number;
}

interface KeyChange {
  userId: string;
  deviceId?: string | null;
  oldFp?: string;
  newFp: string;
  verified?: boolean;
  blocked?: boolean;
  self?: boolean;
  extraDevice?: boolean;
}

type None = {};

interface EventFields {
  // Decoded messages
  text: TextFields;
  'tl-open': { ref: string | null; text: string; preview?: LinkPreviewCard | null };
  /** `text` is the caption. It is set only after an edit. */
  attachment: {
    attachment: AttachmentRecord;
    silent?: boolean;
    reply?: ReplyRef | null;
    text?: string;
    preview?: LinkPreviewCard | null;
  } & Forwarded;
  'media-refused': { mk: MediaKind; filename: string | null };
  gift: { gift: Gift };
  sys: { sys: string; ttl: string; by: string | null };
  call: {
    call: CallSignal;
    fromDevice?: string | null;
    /** Set when the offer came too late to be answered. Show a missed call, and never ring. */
    late?: true;
    /**
     * Set when both users have called each other: it is the id of the user's own call, which is over. Its `startCall`
     * may still fail with "call-crossed". Accept the other user's call at once, without ringing.
     */
    crossed?: string;
  };
  reaction: {
    target: string | null;
    emoji: string | null;
    on: boolean;
    paid: number;
    /** The chat. Set when the user has reacted on another device. */
    peer?: string | null;
    self?: boolean;
  };
  pin: {
    peer: string | null;
    target: string | null;
    on: boolean;
    by: string;
    author: string | null;
    self?: boolean;
  };
  hs: { want: string[]; fromDevice?: string | null };
  unknown: { data: unknown };

  // Own devices
  'sync-sent': {
    peer: string | null;
    inner: SentCopy | null;
    attachment?: AttachmentRecord;
    sched: boolean;
    readers?: string[];
    newRoots?: Fields;
  };
  /** The user has read the chat until `readAt`, by the homeserver's clock. Later messages are new. */
  'sync-read': { peer: string | null; readAt: number };
  'sync-edit': { peer: string | null; inner: SentCopy | null };
  'call-taken': {
    peer: string | null;
    callId: string | null;
    how: 'answer' | 'decline';
    fromDevice?: string | null;
  };
  alias: { peer: string | null; name: string };
  avatar: { peer: string | null; uri: unknown };
  retention: { peer: string | null; ttl: string };
  draft: { peer: string | null; text: string };
  'fav-folders': { folders: unknown[] };
  'fav-move': { folderId: string | null };
  'chat-bg': { scope: string; bg: unknown };
  cmseen: { seen: object };
  archive: { map: ArchiveMap; snapAt: number };
  'archive-req': None;
  'gk-key': { sec?: string };
  'gk-lock': { data: unknown };
  'app-lock': { data: unknown };
  'self-unknown': { data: unknown };

  // Internal: the host gets none of these
  'foreign-self': None;
  'carried-off': None;
  'selfsync-fail': None;
  'self-echo': None;
  'history-skip': None;
  'ek-mine': None;
  'ek-peer': None;
  'ek-request': None;
  'ek-share': None;
  'gk-keyreq': None;
  'gk-del': { del: true };
  'gk-hidden': { hidden: true };
  'gk-other': None;
  dup: { _seq?: number };

  // Session repair
  rekey: { fromDevice: string | null; want: string[] };
  resend: { peer: string; msgIds?: string[] };
  'rekey-rejected': { peer: string };

  // Feed
  /**
   * How far the user's own messages got. "server": the homeserver of `from` has them; "received": his app has them;
   * "read": he has read them.
   */
  receipt: { msgIds: string[]; status: 'server' | 'received' | 'read'; dev?: string };
  /** `peer`: the other side of a direct chat, or only its homeserver. */
  delete: { peer: string | null };
  'conv-purge': {
    peer: string | null;
    msgIds: string[];
    mediaIds: string[];
    self: boolean;
    fromMark?: boolean;
  };
  edit: Partial<TextFields> & { attachment?: AttachmentRecord };
  invited: { room: RoomView };
  /**
   * What became of messages that were only `queued`. "expired": given up after three days, to be sent again under their
   * ids; "stale": still waiting; "gone": the recipient's account has ended.
   */
  'delivery-status': {
    peer: string | null;
    msgIds: string[];
    state: 'gone' | 'stale' | 'expired';
    code: string | null;
  };
  legacy: {
    ev: string;
    owner: unknown;
    duty: unknown;
    daysLeft: unknown;
    waitUntil: unknown;
    trustee: unknown;
    adminHeir: unknown;
    adminNote: unknown;
    why: unknown;
  };
  /** A website asks whether it is the user who signs in there. `oauthAnswer` sends his answer. */
  'oauth-login': LoginRequest;
  'oauth-site': { event: string | null; client_id: string | null; name: string; domain: string };
  ready: None;
  /** The homeserver says that the user has got money. Only `bankHistory` proves it. */
  tovels: { amount: number; note: string };
  account: {
    event: string;
    deviceId: string | null;
    name: string;
    deleteAt?: number | null;
    info?: Fields;
  };
  'session-revoked': { reason?: 'account-deleted' | 'account-legacy' | 'device-revoked' };
  'peer-gone': { userId: string; state: string };

  // Rooms
  comment: CommentFields;
  'comment-edit': CommentFields;
  'comment-del': { thread: string; count?: number; cid?: unknown; del?: boolean };
  'channel-reaction': { counts: Record<string, number>; paid: unknown };
  /** The user's new role in the room. */
  role: { role: string };
  owner: None;
  kicked: None;
  /**
   * Auto-delete has removed posts: those in `msgIds`, and all up to number `upTo` except those in the room's `keep`.
   */
  'room-pruned': { upTo: number; before: number; msgIds: string[] | null };
  /** The room as it is now. */
  'room-settings': { room: RoomView };
  'group-lock-req': { appPw: boolean };
  'group-lock-reset': { by: string | null };

  // Noticed on this device
  /** Whether the homeserver can be reached. */
  conn: { online: boolean; since: number };
  'chat-focus': { peer: string | null; until: number; device: string | null };
  'retention-state': { peer: string; ttl: string; owner: string | null };
  'key-changed': KeyChange;
  'key-unverified': KeyChange;
  'bank-conflict': { userId: string };
}

export type EventKind = keyof EventFields;

export type EventOf<K extends EventKind> = { kind: K } & EventFields[K] & EventCommon & EventMarkers;

/** An envelope or post that could not be read. */
export type ErrorEvent = { kind?: undefined; error: string } & EventCommon & EventMarkers;

/**
 * Stands for all kinds of events that this version doesn't know. With a plain `string`, the compiler could no longer
 * tell the known kinds apart.
 */
export type OtherKind = '(any other tag)';
type OtherEvent = { kind: OtherKind; data: unknown } & EventCommon & EventMarkers;

export type ClientEvent = { [K in EventKind]: EventOf<K> }[EventKind] | ErrorEvent | OtherEvent;
