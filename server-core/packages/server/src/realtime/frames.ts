/** What the server says on a client socket: the frames, and the form that waiting queue records take in them. */
import type { QueueKind } from '@tarvesk/wire';
import type { QueuedRecord } from '../store/index.ts';

const FRAME_OF: Record<QueueKind, (record: Readonly<Record<string, unknown>>) => object> = {
  receipt: ({ from, msgIds, status, at, dev }) => ({
    type: 'receipt',
    from,
    msgIds,
    status,
    at: at ?? null,
    ...(dev ? { dev } : undefined),
  }),
  deletion: ({ msgId, roomId, peer }) => ({
    type: 'delete',
    msgId,
    roomId: roomId ?? null,
    ...(peer ? { peer } : undefined),
  }),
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
  account: (warning) => ({ ...warning, type: 'account' }),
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
