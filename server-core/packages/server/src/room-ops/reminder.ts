/**
 * What a room's home had yet to tell other homeservers when it ended is lost: their devices stay connected, and would miss it
 * until the room's next post.
 */
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import type { RoomOpNeeds } from './context.ts';

export async function remindReaders(
  { store, events }: Pick<RoomOpNeeds, 'store' | 'events'>,
  isStopped: () => boolean,
): Promise<void> {
  for (const roomId of store.lastChangedRooms()) {
    await turnOfRoom([roomId]);
    // The next start has the same rooms.
    if (isStopped()) return;
    const room = store.getRoom(roomId);
    // Has clients of all versions load keys, and compare what they have with the homeservers.
    if (room) events.notifyRoom(room, { type: 'channel-keys-granted', roomId });
  }
}
