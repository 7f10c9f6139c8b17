/** A room event that waited for another homeserver, as it stands when it leaves: an old view or text would stay there. */

import { asText, type Fields, fieldsOf } from '@tarvesk/wire';
import { publicView, takesPart } from '../rooms/index.ts';
import type { Store } from '../store/index.ts';
import { CHANNEL_EVENT, INVITE } from './attempt.ts';

type RoomsNow = Pick<Store, 'getRoom' | 'getChannelPost'>;

/** The room as the user may see it now; null for whoever is no part of it. */
function viewFor(store: RoomsNow, roomId: unknown, userId: unknown): object | null {
  const room = store.getRoom(asText(roomId));
  return room && takesPart(room, asText(userId)) ? publicView(room) : null;
}

function eventNow(store: RoomsNow, ev: Fields, to: unknown): Fields | null {
  const room = viewFor(store, ev.roomId, to);
  // Who has been let in again since would leave once more.
  if (ev.type === 'kicked') return room ? null : ev;
  if (ev.type === 'room-settings') return room && { ...ev, room };
  const { msgId, sec } = fieldsOf(ev.post);
  if ((ev.type !== 'channel-post' && ev.type !== 'channel-edit') || !msgId) return ev;
  const post = store.getChannelPost(asText(ev.roomId), asText(msgId))?.post;
  // Those who may read its new section have been told of the move.
  return post && post.sec === sec ? { ...ev, post } : null;
}

/** The request brought up to date; null when there is nothing left to tell. */
export function roomEventNow(store: RoomsNow, { path, body }: { path: string; body: Fields }): Fields | null {
  if (path === INVITE) {
    const room = viewFor(store, fieldsOf(body.room).id, body.userId);
    return room && { ...body, room };
  }
  if (path !== CHANNEL_EVENT) return body;
  const ev = eventNow(store, fieldsOf(body.ev), body.to);
  return ev && { ...body, ev };
}
