/** Hands out a channel's key, and opens a new epoch when somebody must be cut off. */

import { isManager } from '../../../room-rights/index.ts';
import type { Client } from '../../types/client.ts';
import { epochOf, keyHoldersOf, type RoomView } from '../room-view.ts';
import { GRANT_PATH, handOut, openedEpoch, ROTATE_PATH } from './grants.ts';
import { lostKeyWatch } from './lost-key.ts';

/** The homeserver takes no more from one request. */
const MAX_GRANTS = 1000;

export interface ResyncResult {
  readonly ok: boolean;
  readonly reason?: 'no-room' | 'not-channel' | 'no-rights';
  readonly rotated?: boolean;
  readonly granted: number;
}

export interface ChannelRotationMembers {
  rotateChannel(roomId: string): Promise<{ epoch: number; granted: number }>;
  /** Gives the current key to everybody again, for those who missed it. */
  resyncChannelKeys(roomId: string): Promise<ResyncResult>;
}

export interface KeyRotation {
  /** Gives the key to everybody in the room who does not have it from this device already. */
  grantToNew(room: RoomView, epoch: number, key: string): Promise<void>;
  /** Opens a new epoch when no manager can vouch for the current key any more, as after its issuer's departure. */
  replaceLostKey(roomId: string): Promise<void>;
}

type Needs = Pick<
  Client,
  'rooms' | '_post' | '_staleChannels' | 'ensureChannelKeys' | 'getRoom' | 'rotateChannel' | 'userId'
>;

export function channelRotation(c: Needs): ChannelRotationMembers & { rooms: KeyRotation } {
  /** Room and epoch to the users who have its key from this device. */
  const given = new Map<string, Set<string>>();

  const isLost = lostKeyWatch();

  const othersIn = (room: RoomView): string[] => keyHoldersOf(room).filter((user) => user !== c.userId);

  /** Resolves with the number of other users who have been given the key. Who can't be reached now asks for it later. */
  async function grant(
    roomId: string,
    users: readonly string[],
    epoch: number,
    key: string,
  ): Promise<number> {
    const name = `${roomId} ${epoch}`;
    const holders = given.get(name) ?? new Set();
    given.set(name, holders);
    let granted = 0;
    async function wrap(userId: string) {
      const target = await c.rooms.wrapTarget(userId).catch(() => null);
      const grant = target && (await c.rooms.grantOf(userId, target, roomId, epoch, key).catch(() => null));
      return grant ? [grant] : [];
    }
    await handOut(users, MAX_GRANTS, wrap, async (grants) => {
      await c._post(GRANT_PATH, { roomId, grants });
      for (const { userId } of grants) {
        holders.add(userId);
        if (userId !== c.userId) granted++;
      }
    });
    return granted;
  }

  return {
    async rotateChannel(roomId) {
      const epoch = openedEpoch(await c._post(ROTATE_PATH, { roomId }));
      const key = c.rooms.keys.create(roomId, epoch);
      c._staleChannels.delete(roomId);
      const room = await c.getRoom(roomId);
      await c.rooms.publishKey(room, epoch, key);
      const holders = [...new Set([...keyHoldersOf(room), c.userId])];
      // Managers first: one who lacks the key when others ask for it would open one more epoch.
      const managers = holders.filter((user) => isManager(room, user));
      const readers = holders.filter((user) => !managers.includes(user));
      const granted = await grant(roomId, managers, epoch, key);
      return { epoch, granted: granted + (await grant(roomId, readers, epoch, key)) };
    },

    async resyncChannelKeys(roomId) {
      const room = await c.getRoom(roomId).catch(() => null);
      if (!room) return { ok: false, reason: 'no-room', granted: 0 };
      if (room.type !== 'channel') return { ok: false, reason: 'not-channel', granted: 0 };
      if (!isManager(room, c.userId)) return { ok: false, reason: 'no-rights', granted: 0 };

      await c.ensureChannelKeys(roomId);
      const epoch = epochOf(room);
      const key = await c.rooms.sendingKey(room);
      if (!key) return { ok: true, rotated: true, granted: (await c.rotateChannel(roomId)).granted };
      await c.rooms.publishKey(room, epoch, key);
      return { ok: true, rotated: false, granted: await grant(roomId, othersIn(room), epoch, key) };
    },

    rooms: {
      async grantToNew(room, epoch, key) {
        const known = given.get(`${room.id} ${epoch}`);
        const newcomers = othersIn(room).filter((user) => !known?.has(user));
        await grant(room.id, newcomers, epoch, key);
      },

      async replaceLostKey(roomId) {
        const isUseless = async () => !(await c.rooms.writingKey(await c.getRoom(roomId)));
        if (await isLost(roomId, isUseless)) await c.rotateChannel(roomId);
      },
    },
  };
}
