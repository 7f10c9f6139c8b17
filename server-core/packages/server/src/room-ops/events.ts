/** How a room's home tells its participants what happened, here or through their own homeservers. */
import type { RealtimeFrame } from '@tarvesk/wire';
import type { RoomRecord } from '../rooms/index.ts';

export interface RoomEvents {
  /** `durable` asks the user's server to keep the event until the user's devices have it. */
  notifyUser(userId: string, event: RealtimeFrame, options?: { durable?: boolean }): void;
  notifyUsers(userIds: Iterable<string>, event: RealtimeFrame): void;
  /** The room's current view to every participant. */
  broadcastRoomSettings(room: RoomRecord): void;
}
