/** What messages and media ask about the rooms that live here. */
import { homeOf } from '@tarvesk/wire';
import {
  canManage,
  canModerate,
  isBanned,
  mediaDriveDaysOf,
  memberCan,
  participantsOf,
  postRefusal,
  type RoomRecord,
  takesPart,
  unpinGone,
} from '../rooms/index.ts';
import type { RoomOpNeeds } from './context.ts';

/** What a journal's ids mean it says alone: copies for each member are from before it, and never bear them. */
export const isPost = (
  store: Pick<RoomOpNeeds['store'], 'hasChannelPostId'>,
  room: RoomRecord,
  msgId?: string,
): boolean => room.type === 'channel' || Boolean(msgId && store.hasChannelPostId(room.id, msgId));

export const createJudgement = (
  { store, events }: RoomOpNeeds,
  isRoomLocal: (roomId: unknown) => boolean,
) => ({
  /**
   * Whether `userId` may write here with copies for each member: false also for a room that does not exist, null for one whose
   * home is elsewhere. What he wrote before he lost the right stays his.
   */
  mayPost(roomId: string, userId: string, msgId = '', to = ''): boolean | null {
    if (!isRoomLocal(roomId)) return null;
    const room = store.getRoom(roomId);
    if (!room || !takesPart(room, userId) || isBanned(room, userId) || isPost(store, room, msgId))
      return false;
    return postRefusal(room, userId) === null || store.hasReaders({ msgId, roomId, from: userId, to });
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
