/** What messages and media ask about the rooms that live here. */
import {
  canManage,
  canModerate,
  isBanned,
  mediaDriveDaysOf,
  memberCan,
  takesPart,
  unpinGone,
} from '../rooms/index.ts';
import type { RoomOpNeeds } from './context.ts';

export const createJudgement = (
  { store, events }: RoomOpNeeds,
  isRoomLocal: (roomId: unknown) => boolean,
) => ({
  /** Whether `userId` may post: false also for a room that does not exist, null for one whose home is elsewhere. */
  mayPost(roomId: string, userId: string): boolean | null {
    if (!isRoomLocal(roomId)) return null;
    const room = store.getRoom(roomId);
    return room !== null && takesPart(room, userId) && !isBanned(room, userId);
  },
  /** False also for a room that is not held here. */
  mayModerate(roomId: string, userId: string): boolean {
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
  mediaDriveDays(roomId: string) {
    const room = store.getRoom(roomId);
    return room && mediaDriveDaysOf(room.mediaDriveDays);
  },
});
