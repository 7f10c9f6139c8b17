/** Who may not write into a room. */
import { asText, type Fields } from '@tarvesk/wire';
import type { RoomDispatcher } from '../room-ops/index.ts';

export const NOT_IN_ROOM = 'Вы не участник этой комнаты';

/** Rooms of other servers are judged there. What a user tells his own devices of a room reaches nobody in it. */
export const isBarred = (
  rooms: Pick<RoomDispatcher, 'mayPost'>,
  { roomId, to, msgId }: Fields,
  userId: string,
): boolean =>
  Boolean(roomId) &&
  to !== userId &&
  rooms.mayPost(String(roomId), userId, asText(msgId), asText(to)) === false;
