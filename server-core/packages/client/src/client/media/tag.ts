/** Tells the homeserver whose media a blob is, and so how long it lives. */
import { AppError } from '@tarvesk/basics';
import { isRoomId, numberOr } from '@tarvesk/wire';
import type { RoomView } from '../rooms/room-view.ts';
import type { MediaGroup } from './types.ts';

const DEFAULT_DRIVE_DAYS = 7;

/** The body fields of an upload. */
export function mediaTagBody(group: MediaGroup | null | undefined): object {
  if (!group) return {};
  return 'roomId' in group ? { roomId: group.roomId, dd: group.dd } : { peer: group.peer };
}

/** Favourites and pictures without a chat have none. */
export const dmTag = (peerId: string, me: string): MediaGroup | null =>
  peerId && peerId !== me && !isRoomId(peerId) ? { peer: peerId } : null;

export function roomTag(roomId: string, room: RoomView): MediaGroup {
  if (room.type === 'channel')
    throw new AppError('Вложения в каналах — в следующем обновлении', { code: 'bad-request' });
  return uncheckedRoomTag(roomId, room);
}

export const uncheckedRoomTag = (roomId: string, { mediaDriveDays }: RoomView): MediaGroup => ({
  roomId,
  dd: numberOr(mediaDriveDays, 0) || DEFAULT_DRIVE_DAYS,
});
