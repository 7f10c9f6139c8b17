/** Reads what another own device said: each type of object becomes an event, or takes effect as key material. */
import { isRecord, type Json, list, numberOr, textOr, texts } from '../../util/read.ts';
import { cleanChatBg } from '../chats/background-record.ts';
import { otherKind } from '../event-kinds.ts';
import { syncInnerFwd } from '../messages/references.ts';
import type { SyncApi } from '../types/api-sync.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { cleanArchive } from './archive-map.ts';

/** The text, or null when it is empty or none. */
const named = (value: unknown): string | null => textOr(value, '') || null;
const objectOr = <T>(value: unknown, fallback: T): Json | T => (isRecord(value) ? value : fallback);

type Reader = (obj: Json, me: string) => ClientEvent;

function readPin(obj: Json, me: string): ClientEvent {
  const pin = objectOr(obj.inner, {} as Json);
  return {
    kind: 'pin',
    peer: named(obj.to),
    target: textOr(pin.target, null)?.slice(0, 128) ?? null,
    on: Boolean(pin.on),
    by: me,
    author: textOr(pin.from, null)?.slice(0, 200) ?? null,
    at: numberOr(pin.at, 0) || Date.now(),
    self: true,
  };
}

/** Changes that only the user's own devices may make, whatever road they arrive by. */
export const OWN_CHANGES: ReadonlyMap<string, Reader> = new Map<string, Reader>([
  [
    'sync-sent',
    (obj) => ({
      kind: 'sync-sent',
      peer: named(obj.to),
      inner: isRecord(obj.inner) ? syncInnerFwd(obj.inner) : null,
      sched: Boolean(obj.sched),
    }),
  ],
  ['sync-read', (obj) => ({ kind: 'sync-read', peer: named(obj.peer) })],
  ['sync-edit', (obj) => ({ kind: 'sync-edit', peer: named(obj.to), inner: objectOr(obj.inner, null) })],
  ['sync-pin', readPin],
  ['alias', (obj) => ({ kind: 'alias', peer: named(obj.peer), name: textOr(obj.name, '') })],
  ['avatar', (obj) => ({ kind: 'avatar', peer: named(obj.peer), uri: obj.uri || null })],
  ['retention', (obj) => ({ kind: 'retention', peer: named(obj.peer), ttl: textOr(obj.ttl, '') })],
  [
    'draft',
    (obj) => ({
      kind: 'draft',
      peer: named(obj.peer),
      text: textOr(obj.text, ''),
      at: numberOr(obj.at, 0),
    }),
  ],
  ['cmseen', (obj) => ({ kind: 'cmseen', seen: objectOr(obj.seen, {}), at: numberOr(obj.at, 0) })],
  [
    'chat-bg',
    (obj) => ({
      kind: 'chat-bg',
      scope: textOr(obj.scope, ''),
      bg: cleanChatBg(obj.bg),
      at: numberOr(obj.at, 0),
    }),
  ],
  [
    'call-taken',
    (obj) => ({
      kind: 'call-taken',
      peer: named(obj.peer),
      callId: named(obj.callId),
      how: obj.how === 'decline' ? 'decline' : 'answer',
    }),
  ],
]);

/** Tags that are ignored in a message from anybody else. */
export const SELF_ONLY_T: ReadonlySet<string> = new Set(OWN_CHANGES.keys());

/** Further objects that exist under the self key only. */
const SETTINGS: ReadonlyMap<string, Reader> = new Map<string, Reader>([
  ['fav-folders', (obj) => ({ kind: 'fav-folders', folders: list(obj.folders) })],
  ['fav-move', (obj) => ({ kind: 'fav-move', folderId: named(obj.folderId) })],
  // The row's server time replaces `at` later, and the newer snapshot must win.
  ['archive', (obj) => ({ kind: 'archive', map: cleanArchive(obj.map), snapAt: numberOr(obj.at, 0) })],
  ['archive-req', (obj) => ({ kind: 'archive-req', at: numberOr(obj.at, 0) })],
  ['gk-lock', (obj) => ({ kind: 'gk-lock', data: obj })],
  ['app-lock', (obj) => ({ kind: 'app-lock', data: obj })],
]);

/** Has no common members: the host matches it to the chat exactly like a receipt from the homeserver. */
const readReceipt = (obj: Json): ClientEvent => ({
  kind: 'receipt',
  from: named(obj.peer),
  msgIds: texts(obj.msgIds),
  status: textOr(obj.status, '') || 'read',
  at: numberOr(obj.at, 0),
  _selfReceipt: true,
});

/** The copy of an own auto-delete notice sets the pair's period on this device too. */
export function noteSentRetention(c: Pick<Client, 'userId' | '_noteDmRetention'>, obj: Json): void {
  const { to, roomId, inner } = obj;
  if (!isRecord(inner) || inner.t !== 'sys' || inner.sys !== 'retention') return;
  if (typeof to !== 'string' || !to || roomId) return;
  const by = textOr(inner.by, '') || c.userId;
  c._noteDmRetention?.(to, { ttl: inner.ttl, by, at: numberOr(inner.at, null) });
}

type Needs = Pick<
  Client,
  | 'userId'
  | '_noteDmRetention'
  | '_ekAddMine'
  | '_ekAddPeer'
  | '_onEkSelfRequest'
  | '_onOwnKeyReq'
  | '_onOwnKey'
>;

export function selfObjects(c: Needs): Pick<SyncApi, '_decodeSelfObj'> {
  /** What the library keeps to itself. Answers that fail are asked for again by the other device. */
  const keyMaterial: ReadonlyMap<string, (obj: Json) => ClientEvent> = new Map<
    string,
    (obj: Json) => ClientEvent
  >([
    [
      'ek-mine',
      (obj) => {
        c._ekAddMine(obj.keys, false);
        return { kind: 'ek-mine', _ignore: true };
      },
    ],
    [
      'ek-peer',
      (obj) => {
        if (typeof obj.owner === 'string' && obj.owner) c._ekAddPeer(obj.owner, obj.keys, false);
        return { kind: 'ek-peer', _ignore: true };
      },
    ],
    [
      'ek-request',
      (obj) => {
        c._onEkSelfRequest({ owner: textOr(obj.owner, ''), ids: texts(obj.ids) }).catch(() => {});
        return { kind: 'ek-request', _ignore: true };
      },
    ],
    [
      'gk-keyreq',
      (obj) => {
        c._onOwnKeyReq?.(obj).catch(() => {});
        return { kind: 'gk-keyreq', _ignore: true };
      },
    ],
    ['gk-key', (obj) => ({ kind: 'gk-key', ...(!c._onOwnKey?.(obj) && { _ignore: true }) })],
  ]);

  return {
    _decodeSelfObj(obj, env) {
      const tag = textOr(obj.t, '');
      if (tag === 'sync-receipt') return readReceipt(obj);
      if (tag === 'sync-sent') noteSentRetention(c, obj);
      const read = OWN_CHANGES.get(tag) ?? SETTINGS.get(tag) ?? keyMaterial.get(tag);
      const event: ClientEvent = read?.(obj, c.userId) ?? {
        kind: (tag && otherKind(tag)) || 'self-unknown',
        data: obj,
      };
      return {
        from: env.from,
        roomId: named(obj.roomId),
        msgId: named(obj.msgId) ?? env.msgId ?? null,
        _self: true,
        ...event,
      };
    },
  };
}
