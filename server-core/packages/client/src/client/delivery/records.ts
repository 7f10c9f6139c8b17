/** Turns records of the homeserver's queues into events, the same for the live link and the inbox. */
import {
  type Fields,
  isFields,
  isGoneCode,
  isRoomId,
  nonEmpty,
  numberOr,
  textOr,
  textsOf,
} from '@tarvesk/wire';
import { roomView } from '../rooms/room-view.ts';
import { readLogin } from '../site-sign-in/login-request.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { Delivery } from './types.ts';

const FATES = ['gone', 'stale', 'expired'] as const;
const MSG_IDS_MAX = 500;

export const receiptEvent = ({ from, msgIds, status, at, dev }: Fields): EventOf<'receipt'> => ({
  kind: 'receipt',
  from: textOr(from, null),
  msgIds: textsOf(msgIds),
  status: textOr(status, ''),
  at: numberOr(at, null),
  ...(typeof dev === 'string' && { dev }),
});

export const deletionEvent = ({ msgId, roomId, peer }: Fields): EventOf<'delete'> => ({
  kind: 'delete',
  msgId: textOr(msgId, null),
  roomId: textOr(roomId, null),
  peer: nonEmpty(peer),
});

export const convPurgeEvent = ({ peer, msgIds, mediaIds, at, seq, self }: Fields): EventOf<'conv-purge'> => ({
  kind: 'conv-purge',
  peer: textOr(peer, null),
  msgIds: textsOf(msgIds),
  mediaIds: textsOf(mediaIds),
  at: numberOr(at, 0),
  seq: numberOr(seq, 0),
  self: Boolean(self),
});

export const invitedEvent = (room: unknown): ClientEvent =>
  isFields(room) && isRoomId(room.id)
    ? { kind: 'invited', room: roomView(room) }
    : { kind: 'unknown', data: room, _ignore: true };

export const accountEvent = ({ event, deviceId, name, deleteAt, info, at }: Fields): EventOf<'account'> => ({
  kind: 'account',
  event: textOr(event, ''),
  deviceId: textOr(deviceId, null),
  name: textOr(name, ''),
  ...(deleteAt !== undefined && { deleteAt: numberOr(deleteAt, null) }),
  ...(isFields(info) && { info }),
  at: numberOr(at, Date.now()),
});

type RecordsApi = Pick<Delivery, 'reportEvent' | 'legacyEvent' | 'loginEvent'>;

export const queueRecords = (c: Client): RecordsApi => ({
  reportEvent(rec) {
    const state = FATES.find((fate) => fate === rec.state) ?? 'stale';
    const peer = textOr(rec.peer, null);
    const code = textOr(rec.code, null);
    if (state === 'gone' && peer && isGoneCode(code)) c.messages.setPeerState(peer, { state: code });
    const msgIds = textsOf(rec.msgIds).slice(0, MSG_IDS_MAX);
    return { kind: 'delivery-status', peer, msgIds, state, code, at: numberOr(rec.at, null) };
  },

  legacyEvent: (rec) => ({
    kind: 'legacy',
    ev: textOr(rec.ev, ''),
    owner: rec.owner ?? null,
    duty: rec.duty ?? null,
    daysLeft: rec.daysLeft ?? null,
    waitUntil: rec.waitUntil ?? null,
    trustee: rec.trustee ?? null,
    adminHeir: rec.adminHeir ?? null,
    adminNote: rec.adminNote ?? null,
    why: rec.why ?? null,
    at: numberOr(rec.at, Date.now()),
  }),

  loginEvent(rec) {
    if (rec.type === 'oauth-site') {
      return {
        kind: 'oauth-site',
        event: textOr(rec.event, null),
        client_id: textOr(rec.client_id, null),
        name: textOr(rec.name, ''),
        domain: textOr(rec.domain, ''),
      };
    }
    return { kind: 'oauth-login', ...readLogin(rec) };
  },
});
