/** Turns records of the homeserver's queues into events, the same for the live link and the inbox. */
import {
  type Fields,
  type InboxQueueKind,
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
import type { ClientEvent } from '../types/events.ts';

const STEPS = ['server', 'received', 'read'] as const;
const FATES = ['gone', 'stale', 'expired'] as const;
const MSG_IDS_MAX = 500;

/** All kinds except edits, which are still sealed and have no event yet. */
type Told = Exclude<InboxQueueKind, 'edit'>;

export const EVENTS: Readonly<Record<Told, (rec: Fields, c: Client) => ClientEvent>> = {
  receipt(rec, c) {
    const [from, msgIds] = [textOr(rec.from, null), textsOf(rec.msgIds)];
    // Only known words count as a status. Hosts show it beside the message, where any other text would pass for the peer's.
    const status = STEPS.find((step) => step === rec.status) ?? 'server';
    const at = numberOr(rec.at, null);
    void c.sync.copyReceipt(from, msgIds, status, at);
    return {
      kind: 'receipt',
      from,
      msgIds,
      status,
      at,
      ...(typeof rec.dev === 'string' && { dev: rec.dev }),
    };
  },

  deletion: ({ msgId, roomId, peer }) => ({
    kind: 'delete',
    msgId: textOr(msgId, null),
    roomId: textOr(roomId, null),
    peer: nonEmpty(peer),
  }),

  convpurge: ({ peer, msgIds, mediaIds, at, seq, self }) => ({
    kind: 'conv-purge',
    peer: textOr(peer, null),
    msgIds: textsOf(msgIds),
    mediaIds: textsOf(mediaIds),
    at: numberOr(at, 0),
    seq: numberOr(seq, 0),
    self: Boolean(self),
  }),

  invite: ({ qid: _, ...room }) =>
    isRoomId(room.id)
      ? { kind: 'invited', room: roomView(room) }
      : { kind: 'unknown', data: room, _ignore: true },

  dlv(rec, c) {
    const state = FATES.find((fate) => fate === rec.state) ?? 'stale';
    const peer = textOr(rec.peer, null);
    const code = textOr(rec.code, null);
    if (state === 'gone' && peer && isGoneCode(code)) c.messages.setPeerState(peer, { state: code });
    const msgIds = textsOf(rec.msgIds).slice(0, MSG_IDS_MAX);
    return { kind: 'delivery-status', peer, msgIds, state, code, at: numberOr(rec.at, null) };
  },

  legacy: (rec) => ({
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

  login(rec) {
    if (rec.type !== 'oauth-site') return { kind: 'oauth-login', ...readLogin(rec) };
    return {
      kind: 'oauth-site',
      event: textOr(rec.event, null),
      client_id: textOr(rec.client_id, null),
      name: textOr(rec.name, ''),
      domain: textOr(rec.domain, ''),
    };
  },

  account: ({ event, deviceId, name, info, at, deleteAt }) => ({
    kind: 'account',
    event: textOr(event, ''),
    deviceId: textOr(deviceId, null),
    name: textOr(name, ''),
    ...(deleteAt !== undefined && { deleteAt: numberOr(deleteAt, null) }),
    ...(isFields(info) && { info }),
    at: numberOr(at, Date.now()),
  }),
};
