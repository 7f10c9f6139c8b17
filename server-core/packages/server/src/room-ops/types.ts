/** What the road of a message asks of rooms, wherever they live. */
import type { RoomsOfMedia } from '../storage/index.ts';

export interface RoomDispatcher extends RoomsOfMedia {
  /** Whether `userId` may post: false also for a room that does not exist, null for one whose home is elsewhere. */
  mayPost(roomId: string, userId: string): boolean | null;
  /** False also for a room that is not held here. */
  mayModerate(roomId: string, userId: string): boolean;
  /** Takes the message off the room's pinned and kept lists, and tells the participants when it stood there. */
  unpinDeleted(roomId: string, msgId: string): void;
}
