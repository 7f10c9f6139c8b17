/** Whether a user may write into a room. */
import { asText, type Fields } from '@tarvesk/wire';
import type { RoomDispatcher } from '../room-ops/index.ts';

export const NOT_IN_ROOM = 'Вы не участник этой комнаты';

/**
 * Tells whether the user may not write into a room of this homeserver. Other rooms are judged at their own. What a user tells his
 * own devices about a room reaches nobody in it.
 */
export const isBarred = (
  rooms: Pick<RoomDispatcher, 'mayPost'>,
  { roomId, to, msgId }: Fields,
  userId: string,
): boolean =>
  Boolean(roomId) &&
  to !== userId &&
  rooms.mayPost(String(roomId), userId, asText(msgId), asText(to)) === false;
