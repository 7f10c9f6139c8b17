/** Whether a user may write into a room. */
import { asText, type Fields } from '@tarvesk/wire';
import type { RoomDispatcher } from '../room-ops/index.ts';

export const NOT_IN_ROOM = 'Вы не участник этой комнаты';

/**
 * Whether a room of this homeserver refuses what the user writes. Rooms of other homeservers are not judged here, and
 * copies for the user's own devices always pass.
 */
export const isBarred = (
  rooms: Pick<RoomDispatcher, 'mayPost'>,
  { roomId, to, msgId }: Fields,
  userId: string,
): boolean =>
  Boolean(roomId) &&
  to !== userId &&
  rooms.mayPost(String(roomId), userId, asText(msgId), asText(to)) === false;
