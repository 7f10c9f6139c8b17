/**
 * Brings waiting room events up to date before they go to another homeserver. An old text or setting would stay there.
 */

import { asText, type Fields, fieldsOf } from '@tarvesk/wire';
import { type RoomRecord, takesPart, viewFor } from '../rooms/index.ts';
import { BEFORE_JOURNAL, seesPost } from '../sections/index.ts';
import type { Store } from '../store/index.ts';
import { CHANNEL_EVENT, INVITE } from './attempt.ts';

export type RoomsNow = Pick<
  Store,
  'getRoom' | 'getChannelPost' | 'commentGet' | 'commentCount' | 'reactionSummary'
>;

/** The room, if the user is still part of it. */
function roomOf(store: RoomsNow, roomId: unknown, userId: unknown): RoomRecord | null {
  const room = store.getRoom(asText(roomId));
  return room && takesPart(room, asText(userId)) ? room : null;
}

/** The present text of a post or comment. Null when it was deleted, or has moved to another section. */
function textNow(store: RoomsNow, { type, roomId, post }: Fields): object | null {
  const { msgId, sec } = fieldsOf(post);
  const [room, id] = [asText(roomId), asText(msgId)];
  if (type !== 'channel-post' && type !== 'channel-edit') {
    const comment = store.commentGet(room, id);
    return comment?.post ? { ...comment.post, id: comment.id } : null;
  }
  const found = store.getChannelPost(room, id)?.post;
  // If the post has moved to another section, its readers there have been told of the move.
  return found && found.sec === sec ? found : null;
}

/**
 * The present number of reactions or comments. Newer events may have arrived before this one, and an old number would
 * replace theirs.
 */
function countsNow(store: RoomsNow, { type, roomId, msgId, thread, count }: Fields): object {
  if (count !== undefined) return { count: store.commentCount(asText(roomId), asText(thread)) };
  if (type !== 'channel-reaction') return {};
  const { counts, paid } = store.reactionSummary(asText(roomId), asText(msgId));
  return { counts, paid };
}

function eventNow(store: RoomsNow, ev: Fields, to: unknown): Fields | null {
  const room = roomOf(store, ev.roomId, to);
  // If the user was let in again since, the news of the removal is dropped. It would throw the user out once more.
  if (ev.type === 'kicked') return room ? null : ev;
  if (ev.type === 'room-settings') return room && { ...ev, room: viewFor(room, asText(to)) };
  const { msgId } = fieldsOf(ev.post);
  const about = asText(ev.thread ?? msgId ?? ev.msgId);
  if (!about) return ev;
  const place = store.getChannelPost(asText(ev.roomId), about)?.post ?? BEFORE_JOURNAL;
  if (!room || !seesPost(room, asText(to), place)) return null;
  const event = { ...ev, ...countsNow(store, ev) };
  if (!msgId) return event;
  const post = textNow(store, ev);
  return post && { ...event, post };
}

/**
 * Leaves out of a waiting request what is read from the room when the request is sent. The outbox would otherwise hold
 * the room's picture and texts once for each member, and fill the disk.
 */
export function withoutContent({ path, body }: { path: string; body: Fields }): Fields {
  const { id, headR } = fieldsOf(body.room);
  if (path === INVITE) return { ...body, room: { id, headR } };
  if (path !== CHANNEL_EVENT) return body;
  const { room: _, ...ev } = fieldsOf(body.ev);
  const { msgId, sec } = fieldsOf(ev.post);
  return { ...body, ev: msgId ? { ...ev, post: { msgId, sec } } : ev };
}

/** The request with the room's present state. Null when there is nothing left to tell. */
export function roomEventNow(store: RoomsNow, { path, body }: { path: string; body: Fields }): Fields | null {
  if (path === INVITE) {
    const { id, headR } = fieldsOf(body.room);
    const room = roomOf(store, id, body.userId);
    return (
      room && {
        ...body,
        room: { ...viewFor(room, asText(body.userId)), ...(headR !== undefined && { headR }) },
      }
    );
  }
  if (path !== CHANNEL_EVENT) return body;
  const ev = eventNow(store, fieldsOf(body.ev), body.to);
  return ev && { ...body, ev };
}
