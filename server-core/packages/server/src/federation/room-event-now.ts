/** A room event that waited for another homeserver, as it stands when it leaves: an old view or text would stay there. */
import { asText, type Fields, fieldsOf } from '@tarvesk/wire';
import { publicView } from '../rooms/view.ts';
import type { Store } from '../store/index.ts';
import { CHANNEL_EVENT } from './attempt.ts';

/** The request with its event brought up to date; null when there is nothing left to tell. */
export function roomEventNow(
  store: Pick<Store, 'getRoom' | 'getChannelPost'>,
  { path, body }: { path: string; body: Fields },
): Fields | null {
  const ev = fieldsOf(body.ev);
  const roomId = asText(ev.roomId);
  if (path !== CHANNEL_EVENT) return body;
  if (ev.type === 'room-settings') {
    const room = store.getRoom(roomId);
    return room && { ...body, ev: { ...ev, room: publicView(room) } };
  }
  const { msgId, sec } = fieldsOf(ev.post);
  if ((ev.type !== 'channel-post' && ev.type !== 'channel-edit') || !msgId) return body;
  const post = store.getChannelPost(roomId, asText(msgId))?.post;
  // Those who may read its new section have been told of the move.
  return post && post.sec === sec ? { ...body, ev: { ...ev, post } } : null;
}
