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
  /** Position in the account's feed. */
  seq?: number;
  /** Server time of the stored row, ms. */
  at?: number | null;
  /** The sender's send time by the homeserver's clock. */
  sts?: number | null;
  /** Why the message can't be read, yet or at all: for diagnostics. */
  error?: string;
  /** The text of a channel's post that lacks its author's signature. Show it as one that somebody else may have written. */
  unsigned?: string;
  /** On posts of channels and shared-key groups: the number in the room's journal. */
  rseq?: number;
  sec?: string | null;
  /** A post of a shared-key group, whose author's signature was checked. */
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
  /** "offer", "answer" or "hangup". Answers to earlier calls come too: `callId` tells them apart. */
  event: string;
  callId: string;
  media: 'audio' | 'video';
  [field: string]: unknown;
}

/** A message as another device of the user has sent it. */
export interface SentCopy {
  /** "text": the text is `body`. "att": the file is the event's `attachment`. There are others, and edits may have none. */
  t?: string;
  /** The id under which everybody else has the message. That of the event may be another. */
  msgId?: string;
  body?: string;
  sts?: number;
  [field: string]: unknown;
}

/** Members that never reach the host's callback. */
interface EventMarkers {
  _ignore?: boolean;
  /** On what `receive` returns: the envelope that did not open, and the queue item that brought the event. */
  _env?: ReceivedEnvelope;
  _q?: [QueueKind, number];
  /** The message didn't open, since the epoch key or the key of the sender's device is missing so far. */
  _ek?: boolean;
  /** No key will ever open the message. */
  _ekBad?: boolean;
}

interface Forwarded {
  /** Who wrote the post that `from` has edited. */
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
  /** `text`: the caption, once the message was edited. */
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
    /** An offer that came too late to be answered: a missed call, never ringing. */
    late?: true;
    /**
     * Both sides called each other. The own call with this id is over, and its `startCall` fails with "call-crossed" if it
     * still runs: accept this one at once, without ringing.
     */
    crossed?: string;
  };
  reaction: {
    target: string | null;
    emoji: string | null;
    on: boolean;
    paid: number;
    /** The chat, when another own device has reacted. */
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

  // Internal: always with `_ignore`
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
  /** How far the user's own messages got: to the homeserver of `from` ("server"), to his app, or before his eyes ("read"). */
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
   * What became of messages that were only `queued`. "expired": given up after three days, and to be sent again under their
   * ids; "stale": still waiting; "gone": the account has ended.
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
  /** A website asks whether this is the user: `oauthAnswer` tells it. */
  'oauth-login': LoginRequest;
  'oauth-site': { event: string | null; client_id: string | null; name: string; domain: string };
  ready: None;
  /** The homeserver says that money has come. `bankHistory` tells whether it has. */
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
  /** Auto-delete has removed posts: those that `msgIds` names, and those up to number `upTo` that the room's `keep` doesn't name. */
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

/** Stands for every tag that this version does not know: a plain `string` would undo the narrowing by `kind`. */
export type OtherKind = '(any other tag)';
type OtherEvent = { kind: OtherKind; data: unknown } & EventCommon & EventMarkers;

export type ClientEvent = { [K in EventKind]: EventOf<K> }[EventKind] | ErrorEvent | OtherEvent;
