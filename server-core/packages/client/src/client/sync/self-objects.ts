/** Reads the objects that another device of the user has sent. Each becomes an event for the host, or brings keys. */
import { type Fields, fieldsOf, isFields, listOf, nonEmpty, numberOr, textOr, textsOf } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import { cleanChatBg } from '../chats/background-record.ts';
import { wordsIn } from '../devices/contacts/words.ts';
import { otherKind } from '../event-kinds.ts';
import { misplaced } from '../inbound/binding.ts';
import { attachmentOf, pinOut, reactionOut, sentCopy, syncInnerFwd } from '../messages/references.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { cleanArchive } from './archive-map.ts';
import type { OwnDeviceSync } from './types.ts';

export type Reader = (obj: Fields, from: string) => ClientEvent;

/** Makes a map of readers, by the tag of the objects that they read. */
export const readers = (table: Record<string, Reader>): ReadonlyMap<unknown, Reader> =>
  new Map(Object.entries(table));

const timeOf = ({ at }: Fields): number => numberOr(at, 0);

/** Readers for changes that only the user's own devices may make. From anybody else such an object is ignored. */
export const SELF_ONLY_T = readers({
  'sync-sent': (obj, me) => ({
    kind: 'sync-sent',
    peer: nonEmpty(obj.to),
    inner: isFields(obj.inner) ? sentCopy(syncInnerFwd(obj.inner)) : null,
    ...(fieldsOf(obj.inner).t === 'att' && { attachment: attachmentOf(fieldsOf(obj.inner), me) }),
    sched: Boolean(obj.sched),
    ...('readers' in obj && { readers: textsOf(obj.readers) }),
    ...('newRoots' in obj && { newRoots: fieldsOf(obj.newRoots) }),
  }),
  'sync-read': (obj) => ({ kind: 'sync-read', peer: nonEmpty(obj.peer), readAt: timeOf(obj) }),
  'sync-edit': (obj) => ({
    kind: 'sync-edit',
    peer: nonEmpty(obj.to),
    inner: sentCopy(obj.inner),
  }),
  'sync-pin': (obj, me) => ({
    kind: 'pin',
    peer: nonEmpty(obj.to),
    by: me,
    ...pinOut(fieldsOf(obj.inner)),
    self: true,
  }),
  'sync-reaction': (obj) => ({
    kind: 'reaction',
    peer: nonEmpty(obj.to),
    ...reactionOut(fieldsOf(obj.inner)),
    self: true,
  }),
  alias: (obj) => ({ kind: 'alias', peer: nonEmpty(obj.peer), name: textOr(obj.name, '') }),
  avatar: (obj) => ({ kind: 'avatar', peer: nonEmpty(obj.peer), uri: obj.uri || null }),
  retention: (obj) => ({ kind: 'retention', peer: nonEmpty(obj.peer), ttl: textOr(obj.ttl, '') }),
  draft: (obj) => ({ kind: 'draft', peer: nonEmpty(obj.peer), text: textOr(obj.text, ''), at: timeOf(obj) }),
  cmseen: (obj) => ({ kind: 'cmseen', seen: fieldsOf(obj.seen), at: timeOf(obj) }),
  'chat-bg': (obj) => ({
    kind: 'chat-bg',
    scope: textOr(obj.scope, ''),
    bg: cleanChatBg(obj.bg),
    at: timeOf(obj),
  }),
  'call-taken': (obj) => ({
    kind: 'call-taken',
    peer: nonEmpty(obj.peer),
    callId: nonEmpty(obj.callId),
    how: obj.how === 'decline' ? 'decline' : 'answer',
  }),
});

/** Readers for objects that are accepted only under the key which the user's devices share. */
const SETTINGS = readers({
  'fav-folders': (obj) => ({ kind: 'fav-folders', folders: listOf(obj.folders) }),
  'fav-move': (obj) => ({ kind: 'fav-move', folderId: nonEmpty(obj.folderId) }),
  // `at` is replaced by the homeserver's time later on, so the map's own time is called `snapAt`. The host keeps the
  // newer map.
  archive: (obj) => ({ kind: 'archive', map: cleanArchive(obj.map), snapAt: timeOf(obj) }),
  'archive-req': (obj) => ({ kind: 'archive-req', at: timeOf(obj) }),
  'gk-lock': (obj) => ({ kind: 'gk-lock', data: obj }),
  'app-lock': (obj) => ({ kind: 'app-lock', data: obj }),
});

/**
 * The event of a read receipt that another device of the user has copied. It looks like a receipt from the homeserver,
 * since the host treats both alike.
 */
const readReceipt = (obj: Fields): ClientEvent => ({
  kind: 'receipt',
  from: nonEmpty(obj.peer),
  msgIds: textsOf(obj.msgIds),
  status: 'read',
  at: timeOf(obj),
  _selfReceipt: true,
});

/** Notes the auto-delete period that the user has set for a direct chat on another device. */
function noteSentRetention(c: Client, obj: Fields): void {
  const { to, roomId, inner } = obj;
  if (!isFields(inner) || inner.t !== 'sys' || inner.sys !== 'retention') return;
  if (typeof to !== 'string' || !to || roomId) return;
  const by = textOr(inner.by, '') || c.userId;
  c.chats.noteRetention(to, { ttl: inner.ttl, by, at: numberOr(inner.at, null), isOwn: true });
}

export function selfObjects(c: Client): Pick<OwnDeviceSync, 'decode'> {
  /**
   * Makes a reader for objects of which the host isn't told. If answering a request fails, the other device asks again.
   */
  const taken =
    (kind: 'ek-mine' | 'ek-peer' | 'ek-request' | 'gk-keyreq', take: (obj: Fields) => unknown): Reader =>
    (obj) => {
      void attempt(() => take(obj));
      return { kind, _ignore: true };
    };
  const keyMaterial = readers({
    'ek-mine': taken('ek-mine', ({ keys }) => c.epoch.addMine(keys, 'device')),
    'ek-peer': taken('ek-peer', ({ owner, keys }) => c.epoch.addPeer(textOr(owner, ''), keys, 'device')),
    'ek-request': taken('ek-request', (obj) => c.epoch.answerOwn(obj)),
    'gk-keyreq': taken('gk-keyreq', (obj) => c.rooms.answerOwnDevice(obj)),
    'gk-key': (obj) => ({ kind: 'gk-key', ...(!c.rooms.takeOwnKey(obj) && { _ignore: true }) }),
  });

  return {
    decode({ ctx, ...obj }, env) {
      // An object counts only under the message id for which it was sealed. Otherwise the homeserver could send an old
      // one again under a new id.
      if (misplaced({ ctx }, { id: env.msgId ?? '' }))
        return { from: env.from, kind: 'carried-off', _ignore: true };
      for (const [userId, word] of wordsIn(obj)) c.devices.hear(userId, word);
      const tag = textOr(obj.t, '');
      if (tag === 'sync-receipt') return readReceipt(obj);
      if (tag === 'sync-sent') {
        noteSentRetention(c, obj);
        const { msgId, sts } = fieldsOf(obj.inner);
        c.messages.stamps.noteWritten(textOr(msgId, ''), numberOr(sts, 0));
      }
      const read = SELF_ONLY_T.get(tag) ?? SETTINGS.get(tag) ?? keyMaterial.get(tag);
      const event: ClientEvent = read?.(obj, c.userId) ?? {
        kind: (tag && otherKind(tag)) || 'self-unknown',
        data: obj,
      };
      if (event.kind === 'call-taken') event.fromDevice = env.fromDevice ?? null;
      const { msgId, editedAt, at } = fieldsOf(obj.inner);
      const isOld =
        tag === 'sync-edit'
          ? !c.messages.stamps.noteEdit(textOr(msgId, ''), numberOr(editedAt, 0))
          : c.messages.stamps.isTakenBack(event, at, c.userId);
      if (isOld || !c.sync.changes.take(obj, env.fromDevice ?? '')) event._ignore = true;
      return {
        from: env.from,
        roomId: nonEmpty(obj.roomId),
        msgId: nonEmpty(obj.msgId) ?? env.msgId ?? null,
        _self: true,
        ...event,
      };
    },
  };
}
