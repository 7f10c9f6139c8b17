/** What the homeserver's components offer each other: one narrow interface each, wired once in `runtime/components.ts`. */
import type { IncomingMessage } from 'node:http';
import type { Config } from './config/index.ts';
import type { RealtimeFrame } from './realtime/frames.ts';
import type { StorageManager } from './storage/index.ts';
import type { HistoryEntry, Store } from './store/index.ts';

/** What a client posts for one recipient device. The server reads these fields and stores the rest verbatim. */
export interface Envelope {
  to: string;
  from: string;
  msgId?: string;
  toDevice?: string;
  roomId?: string;
  type?: string;
  kind?: string;
  rekey?: unknown;
  selfsync?: unknown;
  sp?: string;
  redeliver?: boolean;
  [field: string]: unknown;
}

export type GoneCode = 'no-such-user' | 'user-deleted' | 'user-memorial';

/** "stale": the peer's server has been silent for long; "expired": the message was given up. */
type DeliveryFate = 'gone' | 'stale' | 'expired';

export interface DeliveryResult {
  delivered: boolean;
  queued?: boolean;
  gone?: GoneCode;
  /** The text for the sender, and `gone` once more, when a user of this server is gone. */
  error?: string;
  code?: GoneCode;
  deletedAt?: number;
  diedOn?: string;
  /** The peer's server has been silent since `since`. */
  stale?: boolean;
  since?: number;
}

/** Rules that hold for the whole server. */
export interface Rules {
  readonly domain: string;
  readonly domains: readonly string[];
  isOurDomain(domain: unknown): boolean;
  domainOf(userId: unknown): string | undefined;
  isLocal(userId: unknown): boolean;
  isAdminUser(userId: unknown): boolean;
  readonly adminSet: ReadonlySet<string>;
  clientIp(request: IncomingMessage): string;
}

export interface Lockout {
  authLocked(key: string): boolean;
  authFail(key: string): void;
}

export interface DeliveredCounter {
  bumpDelivered(count?: number): void;
  persistDelivered(): void;
}

/** The open client sockets of local users, and the two ways to push to them. */
export interface Live {
  /**
   * Sends a stored message copy, only to the sockets of its `toDevice` when it names one. `text` is the envelope's
   * JSON, for a caller that has it already.
   */
  notify(userId: string, entry: HistoryEntry, text?: string): void;
  /** Sends any frame to all of the user's sockets; `toDevice` narrows it to one device. */
  notifyEvent(userId: string, frame: RealtimeFrame, toDevice?: string | null): void;
  /** Sends to every socket but those of one device; returns how many were written. */
  notifyOthers(userId: string, frame: RealtimeFrame, exceptDevice: string | null): number;
  isOpen(userId: string): boolean;
  openDevices(userId: string): ReadonlySet<string>;
  /** Closes the sockets whose login no longer exists, and those that speak for `revokedDevice`, each after `frame`. */
  closeDeadLogins(userId: string, frame?: RealtimeFrame, revokedDevice?: string): void;
}

export interface PresenceView {
  online: boolean;
  lastSeen: number;
  hidden?: boolean;
}

/** Who takes part in a room, as far as counting them needs it. */
export interface RoomParticipants {
  id: string;
  owner?: string | null;
  admins?: readonly string[];
  moderators?: readonly string[];
  members?: readonly string[];
  subscribers?: readonly string[];
}

export interface Presence {
  /** Whether the user's clients report their activity; older ones are judged by their open sockets. */
  isPresenceClient(userId: string): boolean;
  presenceOf(userId: string): PresenceView;
  presenceView(userId: string): PresenceView;
  /** The device's last "active" signal; 0 marks it away. */
  markActive(userId: string, deviceKey: string, active: boolean): void;
  markPresenceClient(userId: string): void;
  /** Fills the cache for users of other servers; never throws. */
  refreshRemotePresence(userIds: readonly string[]): Promise<void>;
  peerOnline(userId: string): Promise<boolean>;
  roomUsers(room: RoomParticipants): string[];
  /** From what is known now, without asking anybody. */
  roomOnlineCount(room: RoomParticipants | null): number;
  roomOnlineCountFresh(room: RoomParticipants | null): Promise<number>;
}

export interface PushWake {
  /** Throws an `AppError` for an endpoint that can't be used; an empty one only removes the device's. */
  registerPush(userId: string, deviceId: string, endpoint: string | null): void;
  /** After a device was revoked, or for the whole account when no device is named. */
  forgetPush(userId: string, deviceId?: string): void;
  /** Wakes the devices without an open socket, or only the named one of them. */
  wakePush(userId: string, onlyDevice?: string): void;
}

export interface Delivery {
  recipientGone(userId: string): GoneCode | null;
  goneStatus(code: GoneCode): 404 | 410;
  goneBody(userId: string, code: GoneCode): Record<string, unknown>;
  goneInfo(userId: string, code: GoneCode): Record<string, unknown>;
  isBlockedBy(target: string, sender: string | null): boolean;
  /** A repeat is not new, nor is what was written to somebody gone. */
  deliverLocal(envelope: Envelope): Promise<{ isNew: boolean; gone?: GoneCode }>;
  deliver(envelope: Envelope): Promise<DeliveryResult>;
  /** Tells the sender's devices what became of a message that could not be delivered at once. */
  dlvNotify(envelope: Envelope, state: DeliveryFate, code?: GoneCode): void;
  localGaps(userId: string, msgIds: readonly string[], requester: string | null): Record<string, unknown>;
  deliveryGapsFor(
    to: string,
    msgIds: readonly string[],
    requester: string | null,
  ): Promise<Record<string, unknown>>;
  mediaPolicyFor(userId: string, sender: string | null): Record<string, boolean>;
  /** The user's signed device list; null when there is none. */
  devManifestOf(userId: string): Record<string, unknown> | null;
}

export interface ScheduledSends {
  drainScheduled(): Promise<void>;
}

/** `status` and `data` are the peer's answer, where there was one. */
export type FederationResult =
  | { ok: true; status?: number; data?: unknown }
  | {
      ok: false;
      queued?: true;
      gone?: GoneCode;
      deletedAt?: number;
      diedOn?: string;
      stale?: true;
      since?: number;
      status?: number;
      data?: unknown;
    };

export interface PeerAnswer {
  status: number;
  /** The parsed JSON; undefined when the answer was none. */
  data: unknown;
}

export interface FederationPostOptions {
  /** Keep the request in the outbox when it cannot be delivered now (default true). */
  queue?: boolean;
  /** Old receivers confirm a destructive request by asking back; adds what they need for it. */
  verify?: boolean;
  /** The acting user, where the body does not name one: the request is signed as this user's domain. */
  as?: string;
}

export type GateResult =
  | { ok: true; origin: string | null; body?: Record<string, unknown>; legacy?: true }
  | { ok: false; code?: number; error: string };

export interface Federation {
  /** The served domain of the acting user (`as`, else the one that the body names) stands as the signer. */
  signFed(target: string, path: string, body?: object, as?: string): Record<string, unknown>;
  /** The value of the header `x-tarvesk-fed`, for requests whose body is bytes. */
  signFedHeader(target: string, pathWithQuery: string, as?: string): string;
  fedGate(
    request: IncomingMessage,
    path: string,
    url: URL,
    readBody: () => Promise<unknown>,
  ): Promise<GateResult>;
  /** Whether the verified origin may speak for this user, or relays for the room it is home to. */
  fedFromOk(origin: string | null, from: unknown, roomId?: unknown): boolean;
  /** Whether a destructive request really comes from `from`'s server: by its signature, else by asking back. */
  fedVerified(
    request: IncomingMessage,
    path: string,
    origin: string | null,
    body: Record<string, unknown>,
  ): Promise<boolean>;
  resolveBaseUrl(domain: string): Promise<string>;
  /** The long-term keys of a homeserver, for packets sealed to it. */
  resolvePubkeys(domain: string): Promise<{ ed: string; x: string } | null>;
  /** Never fails. A request that could not be handed over waits in the outbox, safely written. */
  federationPost(
    domain: string,
    path: string,
    body: object,
    options?: FederationPostOptions,
  ): Promise<FederationResult>;
  /** One signed attempt whose answer the caller uses itself; null when none came. */
  federationAsk(
    domain: string,
    path: string,
    body: object,
    timeoutMs: number,
    as?: string,
  ): Promise<PeerAnswer | null>;
  /** A guarded GET of a JSON document on another homeserver; null when no answer came. */
  federationGet(domain: string, pathAndQuery: string, timeoutMs: number): Promise<PeerAnswer | null>;
  federateSend(envelope: Envelope): Promise<FederationResult>;
  fedOldestQueued(domain: string): number;
  /** How long a peer may be silent before senders are told. */
  readonly fedStaleMs: number;
  drainOutbox(): Promise<void>;
  /** Marks this process's own re-posts of packets that came through the dead drops. */
  readonly ddSecret: string;
  /** The ports on which other homeservers are looked for, in order. */
  readonly fedPorts: readonly number[];
}

/** `gone`: nobody here holds the message. `affected`: how many users are told. */
type DeleteOutcome = { ok: true; gone: true } | { ok: true; affected: number } | { ok: false; code: 403 };

interface PurgeOutcome {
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
 * The `route…` operations never fail, and resolve once the notice is delivered, handed over or queued.
 */
export interface Notices {
  routeReceipt(receipt: Record<string, unknown>): Promise<void>;
  deliverReceipt(receipt: Record<string, unknown>): Promise<void>;
  routeInvite(userId: string, room: Record<string, unknown>): Promise<void>;
  deliverInvite(userId: string, room: Record<string, unknown>): void;
  /** `as` is the user for whom a direct message is deleted: the notice is signed as this user's domain. */
  routeDeletion(userId: string, msgId: string, roomId: string | null, as?: string): Promise<void>;
  deliverDeletion(userId: string, msgId: string, roomId: string | null): void;
  /** A deletion notice from another server; false when that server has no say over the user's copy. */
  acceptDeletion(userId: string, msgId: string, roomId: string | null, server: string): boolean;
  deliverEdit(envelope: Envelope): Promise<DeliveryResult> | DeliveryResult;
  /** `roomBound` is set when only the room's home server vouches for the author. */
  editLocal(envelope: Envelope, options?: { roomBound?: boolean }): boolean;
  performDelete(msgId: string, requester: string): DeleteOutcome;
  /** Without `from` no chat is purged, only what is listed. */
  purgeLocal(
    to: string,
    from: string | null,
    msgIds: readonly string[],
    mediaIds: readonly string[],
    options?: { self?: boolean; seqs?: readonly number[] },
  ): PurgeOutcome;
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

/** Operations of rooms that live here or elsewhere; until rooms are served, every room is unknown. */
export interface RoomDispatcher {
  /** Whether `userId` may post: false also for a room that does not exist, null for one whose home is elsewhere. */
  mayPost(roomId: string, userId: string): boolean | null;
}

export interface RelayTickets {
  relayTicket(callId: string): string;
  relayTicketOk(callId: string, ticket: string): boolean;
}

export interface Services
  extends Rules,
    Lockout,
    DeliveredCounter,
    Live,
    Presence,
    PushWake,
    Delivery,
    ScheduledSends,
    Federation,
    Notices,
    RelayTickets {
  readonly cfg: Config;
  readonly store: Store;
  readonly storage: StorageManager;
  readonly rooms: RoomDispatcher;
  readonly version: string;
  readonly now: () => number;
  readonly log: (line: string) => void;
}
