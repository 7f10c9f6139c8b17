/** Whom this user has removed from rooms: a homeserver that names them again must not have them read on. */
import { setNewest } from '../../util/newest.ts';
import type { Client } from '../types/client.ts';
import { keyHoldersOf, type RoomView } from './room-view.ts';

/** Each costs a hundred bytes in every saved state. */
const MAX = 2000;
const REMOVED = 0;
/** The host knows that the user is said to be back. */
const SHOWN = 1;

export interface Removals {
  noteRemoved(roomId: string, userId: string): void;
  /** The user has let them in again. */
  forgetRemoved(roomId: string, userId: string): void;
  removedFrom(roomId: string): string[];
  /**
   * The view with `removed`, who gets nothing although it names them. Somebody else may have let them in: the host is shown
   * the first view that says so, and from the next one on it counts.
   */
  withRemoved(room: RoomView): RoomView;
}

export function removals(c: Client): Removals {
  const nameOf = (roomId: string, userId: string): string => `${roomId} ${userId}`;

  return {
    noteRemoved: (roomId, userId) => setNewest(c._removed, nameOf(roomId, userId), REMOVED, MAX),
    forgetRemoved: (roomId, userId) => void c._removed.delete(nameOf(roomId, userId)),

    removedFrom(roomId) {
      const start = nameOf(roomId, '');
      const names = [...c._removed.keys()].filter((name) => name.startsWith(start));
      return names.map((name) => name.slice(start.length));
    },

    withRemoved(room) {
      const known = c.rooms.removedFrom(room.id);
      const holders = new Set(known.length > 0 ? keyHoldersOf(room) : []);
      const named = known.filter((userId) => holders.has(userId));
      const removed = named.filter((userId) => c._removed.get(nameOf(room.id, userId)) === REMOVED);
      for (const userId of known) {
        const name = nameOf(room.id, userId);
        if (named.includes(userId) && !removed.includes(userId)) c._removed.delete(name);
        else c._removed.set(name, named.includes(userId) ? SHOWN : REMOVED);
      }
      if (removed.length === 0) return room;
      c.delivery.emit({ kind: 'room-settings', roomId: room.id, room });
      return { ...room, removed };
    },
  };
}
