/** What the server says on a client socket: the frames, and the form that waiting queue records take in them. */
import type { QueuedRecord, QueueKind } from '../store/index.ts';

/** By `qid`, the number of its queue record, a device confirms an event; null when it could not be stored. */
type QueueId = number | null;

type AccountEvent =
  | { event: 'session-revoked'; deviceId?: string; reason?: string }
  | { event: 'admin-granted' }
  | { event: 'vpn-device'; name: string }
  | { event: 'deleting'; deleteAt: number }
  | { event: 'delete-cancelled'; deleteAt: null }
  | { event: 'password-changed'; deviceId: string | null }
  | { event: 'device-added'; deviceId: string; name: string; info?: object };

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
  | { type: 'delete'; msgId: string; roomId: string | null; qid: QueueId }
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
  | { type: 'ready'; ack?: number }
  | { type: 'pong'; t: number; now: number }
  | { type: 'backlog'; more: true; queue?: QueueKind }
  | ({ type: 'account'; at: number } & AccountEvent)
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

const FRAME_OF: Record<QueueKind, (record: Readonly<Record<string, unknown>>) => object> = {
  receipt: ({ from, msgIds, status, at, dev }) => ({
    type: 'receipt',
    from,
    msgIds,
    status,
    at: at ?? null,
    ...(dev ? { dev } : undefined),
  }),
  deletion: ({ msgId, roomId }) => ({ type: 'delete', msgId, roomId: roomId ?? null }),
  convpurge: ({ peer, msgIds, mediaIds, at, seq, self }) => ({
    type: 'conv-purge',
    peer: peer ?? null,
    msgIds: msgIds ?? [],
    mediaIds: mediaIds ?? [],
    at: at ?? 0,
    seq: seq ?? 0,
    self: Boolean(self),
  }),
  edit: ({ msgId, roomId, envelope, seq }) => ({
    type: 'edit',
    msgId,
    roomId: roomId ?? null,
    envelope,
    seq,
  }),
  invite: (room) => ({ type: 'invited', room }),
  keyReq: ({ roomId, from }) => ({ type: 'channel-keyreq', roomId, from }),
  dlv: ({ peer, msgIds, state, code, at }) => ({ type: 'dlv', peer, msgIds, state, code, at }),
  legacy: (event) => ({ ...event, type: 'legacy' }),
  // These records are kept as the frames they were first sent as.
  login: (frame) => ({ ...frame }),
};

/** The frame of a drained queue record; null for a sign-in request that nobody waits for any more. */
export function queueFrame(kind: QueueKind, record: QueuedRecord, now: number): object | null {
  const { _qid: qid, ...event } = record;
  if (kind === 'login' && event.expiresAt && Number(event.expiresAt) <= now) return null;
  return { ...FRAME_OF[kind](event), qid };
}

/** The envelope goes from the store to the socket as text, unread. */
export const messageFrame = (text: string, seq: number, at: number, repush = false): string =>
  `{"type":"message","envelope":${text},"seq":${seq},"at":${at}${repush ? ',"repush":true' : ''}}`;
