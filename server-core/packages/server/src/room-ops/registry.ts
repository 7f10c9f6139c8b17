/** Public rooms are published to the group registry, where anybody can find them. */
import type { RoomRecord } from '../rooms/index.ts';

export interface RoomRegistry {
  /**
   * For a room that is public or was until now: publishes it, or withdraws it. Never fails, and nobody waits for it.
   */
  registryPublishRoom(room: Pick<RoomRecord, 'id'>): void;
}
