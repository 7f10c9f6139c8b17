/** Answers messages and media that ask about rooms that live here. */
import { homeOf } from '@tarvesk/wire';
import {
  canManage,
  canModerate,
  mediaDriveDaysOf,
  memberCan,
  type PostRefusal,
  participantsOf,
  postRefusal,
  type RoomRecord,
  unpinGone,
} from '../rooms/index.ts';
import type { RoomOpNeeds } from './context.ts';

/** Whether the message is a post of the journal. Members have no copies of a post, so they can't send or change any. */
export const isPost = (
  store: Pick<RoomOpNeeds['store'], 'hasChannelPostId'>,
  room: RoomRecord,
  msgId?: string,
): boolean => room.type === 'channel' || Boolean(msgId && store.hasChannelPostId(room.id, msgId));

/**
 * Why a user may not send a message to a member of the room; null when he may. Somebody who has left the room may still
 * edit a message that the member has got from him, unless he is banned.
 */
export function whyBarred(
  store: Pick<RoomOpNeeds['store'], 'hasReaders'>,
  room: RoomRecord,
  { from, to, msgId }: { from: string; to: string; msgId: string },
): PostRefusal | null {
  const barred = postRefusal(room, from);
  if (!barred || barred.code === 'banned') return barred;
  return store.hasReaders({ msgId, roomId: room.id, from, to }) ? null : barred;
}

export const createJudgement = (
  { store, events }: RoomOpNeeds,
  isRoomLocal: (roomId: unknown) => boolean,
) => ({
  /** Whether a user may send a message to members of the room. Null when the room has its home elsewhere. */
  mayPost(roomId: string, userId: string, msgId = '', to = ''): boolean | null {
    if (!isRoomLocal(roomId)) return null;
    const room = store.getRoom(roomId);
    if (!room || isPost(store, room, msgId)) return false;
    return whyBarred(store, room, { from: userId, to, msgId }) === null;
  },
  /** Whether a user may delete a message that members have copies of: its author may, and the room's moderators. */
  mayTakeAway(roomId: string, msgId: string, author: string, userId: string): boolean {
    const room = store.getRoom(roomId);
    if (room && isPost(store, room, msgId)) return false;
    return author === userId || (room !== null && canModerate(room, userId));
  },
  /** Whether a user may delete what others have sent to the room. */
  moderates(roomId: string, userId: string): boolean {
    const room = store.getRoom(roomId);
    return room !== null && canModerate(room, userId);
  },
  /** Takes a deleted message off the pinned and kept ones. */
  unpinDeleted(roomId: string, msgId: string) {
    const room = store.getRoom(roomId);
    if (!room || !unpinGone(room, [msgId])) return;
    store.saveRoom(room);
    events.broadcastRoomSettings(room);
  },
  mediaRefusal(roomId: string, userId: string): string | null {
    const room = store.getRoom(roomId);
    if (room?.type !== 'group') return null;
    if (!room.members.includes(userId) && !canManage(room, userId)) return 'Вы не участник этой группы';
    return memberCan(room, userId, 'sendMedia') ? null : 'В этой группе вам нельзя отправлять медиа';
  },
  hasMemberAt(roomId: string, domain: string): boolean | null {
    const room = store.getRoom(roomId);
    return room && participantsOf(room).some((user) => homeOf(user) === domain);
  },
  mediaDriveDays(roomId: string) {
    const room = store.getRoom(roomId);
    return room && mediaDriveDaysOf(room.mediaDriveDays);
  },
});
