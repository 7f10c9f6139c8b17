/**
 * Events that waited for other homeservers are lost when this one ends. After its start, the people of the rooms that changed
 * last are told to look: else they would miss it until the next post.
 */
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import type { RoomOpNeeds } from './context.ts';

export async function remindReaders(
  { store, events }: Pick<RoomOpNeeds, 'store' | 'events'>,
  isStopped: () => boolean,
): Promise<void> {
  for (const roomId of store.lastChangedRooms()) {
    await turnOfRoom([roomId]);
    // The next start goes through the same rooms.
    if (isStopped()) return;
    const room = store.getRoom(roomId);
    // At this event clients of all versions fetch keys, and compare their posts with the homeserver's.
    if (room) events.notifyRoom(room, { type: 'channel-keys-granted', roomId });
  }
}
