/** The frames that a homeserver sends over a device's live link. */
import type { QueueKind } from './queues.ts';

/** The number by which a device confirms an event from a queue. Null when the event could not be stored. */
type QueueId = number | null;

/** Changes of an account that all its devices are told of, since somebody else may have made them. */
export type AccountWarning =
  | { event: 'device-added'; deviceId: string; name: string; info?: object }
  | { event: 'vpn-device'; name: string }
  | { event: 'phrase-changed' }
  /** The new recovery phrase is refused, and the one before it holds again. */
  | { event: 'phrase-refused' }
  | { event: 'password-changed'; deviceId: string | null }
  | { event: 'trustees-changed' }
  | { event: 'deleting'; deleteAt: number }
  | { event: 'delete-cancelled'; deleteAt: null }
  /** There is a new administrator. All others are told. */
  | { event: 'admin-granted'; name: string };

/** Frames of events that also wait in a durable queue. */
type QueuedFrame =
  | {
      type: 'receipt';
      from: string;
      msgIds: readonly string[];
      status: string;
      at: number | null;
      qid: QueueId;
      dev?: string;
    }
  | { type: 'delete'; msgId: string; roomId: string | null; peer?: string; qid: QueueId }
  | {
      type: 'conv-purge';
      peer: string | null;
      msgIds: readonly string[];
      mediaIds: readonly string[];
      at: number;
      seq: number;
      self: boolean;
      qid: QueueId;
    }
  | { type: 'edit'; msgId: string; roomId: string | null; envelope: object; seq: number; qid: QueueId }
  | { type: 'invited'; room: object; qid: QueueId }
  | { type: 'channel-keyreq'; roomId: string; from: string; qid?: QueueId }
  | {
      type: 'dlv';
      peer: string;
      msgIds: readonly string[];
      state: string;
      code?: string | null;
      at: number;
      qid: QueueId;
    }
  | ({ type: 'account'; at: number; qid: QueueId } & AccountWarning)
  | { type: 'legacy'; ev: string; qid: QueueId; [field: string]: unknown }
  | {
      type: 'oauth-login';
      reqId: string;
      provider: string;
      client: unknown;
      scopes: readonly unknown[];
      options: readonly number[];
      expiresAt: number;
      qr: boolean;
      qid: QueueId;
    }
  | { type: 'oauth-site'; event: string; client_id: string; name: string; domain: string; qid: QueueId };

/** Events of rooms. A room may live on another homeserver, which then pushes them to users here. */
type RoomFrame =
  | { type: 'role'; roomId: string; role: string | null }
  | { type: 'owner'; roomId: string }
  | { type: 'kicked'; roomId: string; ban: boolean }
  | { type: 'room-settings'; roomId: string; room: object }
  | { type: 'channel-post'; roomId: string; post: object }
  | { type: 'channel-edit'; roomId: string; msgId: string; post: object; moved?: true }
  | { type: 'channel-comment'; roomId: string; thread: string; count: number; post: object }
  | { type: 'channel-comment-edit'; roomId: string; thread: string; post: object }
  | { type: 'channel-comment-del'; roomId: string; thread: string; msgId: string; count: number }
  | { type: 'channel-reaction'; roomId: string; msgId: string; counts: object; paid: unknown }
  | { type: 'channel-keys-granted'; roomId: string; sec?: string }
  | { type: 'group-lock-req'; roomId: string; from: string; appPw: boolean }
  | { type: 'group-lock-reset'; roomId: string; seq: number; by: string }
  | { type: 'room-pruned'; roomId: string; before: number; msgIds: readonly string[] };

export type RealtimeFrame =
  | { type: 'message'; envelope: object; seq: number; at: number; repush?: true }
  | { type: 'ready'; ack?: number }
  | { type: 'pong'; t: number; now: number }
  | { type: 'backlog'; more: true; queue?: QueueKind }
  | { type: 'account'; event: 'session-revoked'; at: number; deviceId?: string; reason?: string }
  | {
      type: 'peer-gone';
      userId: string;
      state: 'user-deleted' | 'user-memorial';
      at: number;
      diedOn?: string | null;
    }
  | { type: 'self-signal'; device: string | null; data: string; at: number }
  | { type: 'tovels'; from: string; amount: number; note: string }
  | QueuedFrame
  | RoomFrame;

export type FrameType = RealtimeFrame['type'];

/** The only events that other homeservers may push to users here: those of rooms that live with them. */
const ROOM_EVENTS: Readonly<Record<RoomFrame['type'] | 'channel-keyreq', true>> = {
  'channel-keyreq': true,
  role: true,
  owner: true,
  kicked: true,
  'room-settings': true,
  'channel-post': true,
  'channel-edit': true,
  'channel-comment': true,
  'channel-comment-edit': true,
  'channel-comment-del': true,
  'channel-reaction': true,
  'channel-keys-granted': true,
  'group-lock-req': true,
  'group-lock-reset': true,
  'room-pruned': true,
};

export const isRoomEvent = (type: unknown): type is keyof typeof ROOM_EVENTS =>
  typeof type === 'string' && Object.hasOwn(ROOM_EVENTS, type);
