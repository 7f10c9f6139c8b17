/** Who may not write into a room. */
import type { Fields } from '@tarvesk/wire';
import type { RoomDispatcher } from '../room-ops/index.ts';

export const NOT_IN_ROOM = 'Вы не участник этой комнаты';

/** Rooms of other servers are judged there. */
export const isBarred = (
  rooms: Pick<RoomDispatcher, 'mayPost'>,
  { roomId }: Fields,
  userId: string,
): boolean => Boolean(roomId) && rooms.mayPost(String(roomId), userId) === false;
