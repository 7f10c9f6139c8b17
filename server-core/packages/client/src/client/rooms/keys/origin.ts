/** Which keys may be sent under. The homeserver can store a wrap of its own making: it opens, but is nobody's. */
import { inParallel } from '../../../util/in-parallel.ts';
import type { Client } from '../../types/client.ts';
import { epochOf, isSharedKeyGroup, type RoomView } from '../room-view.ts';

const WORKERS = 8;

export interface KeyOrigin {
  /**
   * The key that content for the room is sealed with now; null when none is held, or none of known origin. Sections name
   * their key-room, their epoch and who may issue their keys.
   */
  sendingKey(
    room: RoomView,
    section?: { keyRoom: string; epoch: number; issuers: readonly string[] },
  ): Promise<string | null>;
}

/** The likely ones first. */
const issuersOf = (room: RoomView): (string | null | undefined)[] => [
  room.owner,
  ...(room.admins ?? []),
  ...(isSharedKeyGroup(room) ? (room.members ?? []) : []),
];

export const keyOrigin = (c: Pick<Client, 'userId' | 'rooms'>): KeyOrigin => ({
  async sendingKey(
    room,
    { keyRoom, epoch, issuers } = {
      keyRoom: room.id,
      epoch: epochOf(room),
      issuers: issuersOf(room).filter((user) => typeof user === 'string'),
    },
  ) {
    const { keys } = c.rooms;
    const key = keys.get(keyRoom, epoch);
    const wrapper = key && keys.unprovenWrapper(keyRoom, epoch);
    if (!key || wrapper === null) return key;

    let isFound = false;
    await inParallel([...new Set([c.userId, ...issuers])], WORKERS, async (user) => {
      if (isFound || !wrapper) return;
      // Whoever cannot be asked now may be found at the next try.
      const target = await c.rooms.wrapTarget(user).catch(() => null);
      isFound ||= target?.identityKey?.toLowerCase() === wrapper;
    });
    keys.judge(keyRoom, epoch, isFound);
    return isFound ? key : null;
  },
});
