/** Turns a decrypted message object into an event for the host. Every member of the object is the sender's word. */
import { cutOr, type Fields, idIn, listOf, nonEmpty, textOr, textsOf } from '@tarvesk/wire';
import { mentionsRef } from '../../mentions.ts';
import { otherKind } from '../event-kinds.ts';
import { attMediaKind } from '../media/kind.ts';
import { wholeForm } from '../messages/edited-form.ts';
import {
  attachmentOf,
  cardOf,
  fwdOut,
  giftOf,
  pinOut,
  reactionOut,
  replyRef,
  timeOf,
  tlMeta,
} from '../messages/references.ts';
import { type Reader, readers, SELF_ONLY_T } from '../sync/self-objects.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { Inbound } from './types.ts';

const MAX_WANTED = 200;
/** The longest name of an auto-delete period, which is saved for each chat. */
const MAX_TTL = 32;

const readText: Reader = (obj) => ({
  kind: 'text',
  text: textOr(obj.body, ''),
  preview: cardOf(obj.preview),
  editedAt: timeOf(obj.editedAt),
  sts: timeOf(obj.sts),
  silent: Boolean(obj.silent),
  reply: replyRef(obj.rt),
  mentions: mentionsRef(obj.mn),
  tl: tlMeta(obj.tl),
  ...fwdOut(obj.fw),
});

/**
 * Drops notes about the user's own Favourites. In a file that another user sends they would keep its reader from saving a copy.
 */
const withoutOwnNotes = ({ favOwn, favSrc, drive, driveMiss, driveTries, ...att }: Fields): Fields => att;

const readAttachment: Reader = (obj, from) => ({
  ...(timeOf(obj.editedAt) && {
    editedAt: timeOf(obj.editedAt),
    text: textOr(obj.caption, ''),
    preview: cardOf(obj.preview),
  }),
  kind: 'attachment',
  attachment: attachmentOf(obj, from),
  sts: timeOf(obj.sts),
  silent: Boolean(obj.silent),
  reply: replyRef(obj.rt),
  ...fwdOut(obj.fw),
});

const readRefused: Reader = (obj) => ({
  kind: 'media-refused',
  mk: attMediaKind(obj),
  sts: timeOf(obj.sts),
  filename: cutOr(obj.filename, 120, null),
});

const readSystemLine = (obj: Fields, from: string): EventOf<'sys'> => ({
  kind: 'sys',
  sys: textOr(obj.sys, ''),
  ttl: cutOr(obj.ttl, MAX_TTL, ''),
  by: from,
  at: timeOf(obj.at) ?? timeOf(obj.sts),
  sts: timeOf(obj.sts),
});

const READERS = readers({
  hs: (obj) => ({ kind: 'hs', want: textsOf(listOf(obj.want).slice(0, MAX_WANTED)) }),
  text: readText,
  'tl-open': (obj) => ({
    kind: 'tl-open',
    ref: idIn(obj.ref),
    text: textOr(obj.body, ''),
    preview: cardOf(obj.preview),
  }),
  att: readAttachment,
  gift: (obj) => ({ kind: 'gift', gift: giftOf(obj), sts: timeOf(obj.sts) }),
  sys: readSystemLine,
  call: (obj) => ({
    kind: 'call',
    call: {
      ...obj,
      event: textOr(obj.event, ''),
      callId: idIn(obj.callId) ?? '',
      media: obj.media === 'video' ? 'video' : 'audio',
    },
  }),
  reaction: (obj) => ({ kind: 'reaction', ...reactionOut(obj) }),
  pin: (obj, from) => ({ kind: 'pin', peer: from, by: from, ...pinOut(obj) }),
});

/** A tag that equals one of our kinds must not pass for that event: it could sign the user out or delete messages. */
const readOther: Reader = (obj) => ({
  kind: otherKind(textOr(obj.t, '') || 'unknown') ?? 'unknown',
  data: obj,
});

export function toEvent(c: Client): Pick<Inbound, 'toEvent'> {
  function read(said: Fields, from: string, isDirect: boolean, isStored: boolean): ClientEvent {
    const obj = wholeForm(said);
    if (obj.t === 'att' && isDirect && c.mediaRefused(from, obj)) return readRefused(obj, from);
    const told = obj.t === 'att' && from !== c.userId ? withoutOwnNotes(obj) : obj;
    const event = (READERS.get(obj.t) ?? readOther)(told, from);
    if (c.messages.stamps.isTakenBack(event, obj.at, from)) event._ignore = true;
    if (isDirect && !isStored && event.kind === 'sys' && event.sys === 'retention')
      c.chats.noteRetention(from, { ttl: event.ttl, by: event.by, at: event.at });
    return event;
  }

  return {
    toEvent(obj, env, isStored = false) {
      const roomId = nonEmpty(env.roomId);
      const msgId = nonEmpty(env.msgId) ?? idIn(obj.msgId);
      if (SELF_ONLY_T.has(obj.t)) {
        if (env.from === c.userId) return c.sync.decode(obj, env);
        return { from: env.from, roomId, msgId, kind: 'foreign-self', _ignore: true };
      }
      const event = read(obj, env.from, !roomId, isStored);
      if (env.from !== c.userId) c.net.follow(event.sts ?? 0);
      // A message may arrive already edited. The time of the edit is noted, so that an older edit can't undo it. Posts
      // are checked in the journal.
      if (event.editedAt && msgId && !obj.a) c.messages.stamps.noteEdit(msgId, event.editedAt, env.from);
      if (event.kind === 'call') {
        event.fromDevice = env.fromDevice ?? null;
        // Calls exist in direct chats only: in a room a blocked user could ring everybody.
        if (roomId) event._ignore = true;
      }
      return { from: env.from, roomId, msgId, ...event };
    },
  };
}
