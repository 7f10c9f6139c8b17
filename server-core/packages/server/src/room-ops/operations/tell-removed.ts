/** Tells a user's devices that he is in a room no more: those that are off hear it later, from his own homeserver. */
import type { RoomOpNeeds } from '../context.ts';

export function tellRemoved(
  { rules, notices, events }: Pick<RoomOpNeeds, 'rules' | 'notices' | 'events'>,
  userId: string,
  roomId: string,
  ban: boolean,
): void {
  if (rules.isLocal(userId)) notices.deliverRemoval(userId, roomId, ban);
  else events.notifyUser(userId, { type: 'kicked', roomId, ban }, { durable: true });
}
