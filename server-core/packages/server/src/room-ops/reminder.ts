/**
 * After each start, has the people of the rooms that changed last look for posts that they missed. Events that still
 * waited for other homeservers were lost when this one ended.
 */
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import type { RoomOpNeeds } from './context.ts';

export async function remindReaders(
  { store, events }: Pick<RoomOpNeeds, 'store' | 'events'>,
  isStopped: () => boolean,
): Promise<void> {
  for (const roomId of store.lastChangedRooms()) {
    await turnOfRoom([roomId]);
    // The server is ending. Its next start reminds all these people again.
    if (isStopped()) return;
    const room = store.getRoom(roomId);
    // At this event, clients of all versions fetch keys and compare their posts with the homeserver's.
    if (room) events.notifyRoom(room, { type: 'channel-keys-granted', roomId });
  }
}
