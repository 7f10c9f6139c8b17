/** What messages and media ask about the rooms that live here. */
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

/** What a journal's ids mean it says alone: copies for each member are from before it, and never bear them. */
export const isPost = (
  store: Pick<RoomOpNeeds['store'], 'hasChannelPostId'>,
  room: RoomRecord,
  msgId?: string,
): boolean => room.type === 'channel' || Boolean(msgId && store.hasChannelPostId(room.id, msgId));

/**
 * Why he may not write to this member with a copy for each. What others have read of him he brings to who was there, and corrects,
 * also when he has left; only a ban ends that.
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
  /** The same for a room that may not exist; null for one whose home is elsewhere. */
  mayPost(roomId: string, userId: string, msgId = '', to = ''): boolean | null {
    if (!isRoomLocal(roomId)) return null;
    const room = store.getRoom(roomId);
    if (!room || isPost(store, room, msgId)) return false;
    return whyBarred(store, room, { from: userId, to, msgId }) === null;
  },
  /** Who deletes a message of which members have copies: its author, and in a room that lives here a moderator. */
  mayTakeAway(roomId: string, msgId: string, author: string, userId: string): boolean {
    const room = store.getRoom(roomId);
    if (room && isPost(store, room, msgId)) return false;
    return author === userId || (room !== null && canModerate(room, userId));
  },
  /** Whether he may delete what others have sent to a room that lives here. */
  moderates(roomId: string, userId: string): boolean {
    const room = store.getRoom(roomId);
    return room !== null && canModerate(room, userId);
  },
  /** Takes a deleted message off the pinned and kept lists, and tells the participants when it stood there. */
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
