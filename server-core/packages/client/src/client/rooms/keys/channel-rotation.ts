/** Hands out a channel's key, and opens a new epoch when somebody must be cut off. */

import { inParallel } from '@tarvesk/basics';
import { hexToBytes } from '@tarvesk/crypto/bytes';
import { CLIENT, type Fields, numberOr } from '@tarvesk/wire';
import { isManager } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import type { Client } from '../../types/client.ts';
import { epochOf, isPublicChannel, keyHoldersOf, type RoomView } from '../room-view.ts';
import { lostKeyWatch } from './lost-key.ts';

const WORKERS = 8;
/** The homeserver takes no more from one request. */
const MAX_GRANTS = 1000;

export interface KeyGrant {
  readonly userId: string;
  readonly epoch: number;
  readonly wrapped: string;
}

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
  /** Gives the key to everybody else in the room; resolves with the number of grants. */
  grantToAll(roomId: string, room: RoomView, epoch: number, key: string): Promise<number>;
  /** The same without those who have it from this device already. */
  grantToNew(roomId: string, room: RoomView, epoch: number, key: string): Promise<number>;
  /** Opens a new epoch when no manager can vouch for the current key any more, as after its issuer's departure. */
  replaceLostKey(roomId: string): Promise<void>;
}

export const GRANT_PATH = `${CLIENT}rooms/channel/grant`;
export const ROTATE_PATH = `${CLIENT}rooms/channel/rotate`;

/** A key under a wrong number would be lost. */
export function openedEpoch({ epoch }: Fields): number {
  const opened = numberOr(epoch, 0);
  if (!Number.isSafeInteger(opened) || opened < 1) throw new Error('Сервер не назвал эпоху ключа');
  return opened;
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

  /** Whoever cannot be reached now asks for the key later. */
  async function grant(
    roomId: string,
    users: readonly string[],
    epoch: number,
    key: string,
  ): Promise<KeyGrant[]> {
    const bytes = hexToBytes(key);
    const made = await inParallel(users, WORKERS, async (userId): Promise<KeyGrant[]> => {
      const wrapped = await c.rooms.wrapFor(userId, bytes).catch(() => null);
      return wrapped ? [{ userId, epoch, wrapped }] : [];
    });
    const grants = made.flat();
    for (let at = 0; at < grants.length; at += MAX_GRANTS) {
      await c._post(GRANT_PATH, { roomId, grants: grants.slice(at, at + MAX_GRANTS) });
    }
    const name = `${roomId} ${epoch}`;
    given.set(name, new Set([...(given.get(name) ?? []), ...grants.map(({ userId }) => userId)]));
    return grants;
  }

  /** Anybody may read a public channel: its homeserver spares new readers the wait for a manager. */
  async function offer(room: RoomView, epoch: number, key: string): Promise<void> {
    if (isPublicChannel(room)) await attempt(() => c.rooms.publishKey(room.id, epoch, key));
  }

  return {
    async rotateChannel(roomId) {
      const epoch = openedEpoch(await c._post(ROTATE_PATH, { roomId }));
      const key = c.rooms.keys.create(roomId, epoch);
      c._staleChannels.delete(roomId);
      const room = await c.getRoom(roomId);
      await offer(room, epoch, key);
      const holders = [...new Set([...keyHoldersOf(room), c.userId])];
      // Managers first: one who lacks the key when others ask for it would open one more epoch.
      const grants = [
        ...(await grant(
          roomId,
          holders.filter((user) => isManager(room, user)),
          epoch,
          key,
        )),
        ...(await grant(
          roomId,
          holders.filter((user) => !isManager(room, user)),
          epoch,
          key,
        )),
      ];
      return { epoch, granted: grants.filter(({ userId }) => userId !== c.userId).length };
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
      await offer(room, epoch, key);
      return { ok: true, rotated: false, granted: await c.rooms.grantToAll(roomId, room, epoch, key) };
    },

    rooms: {
      async grantToAll(roomId, room, epoch, key) {
        return (await grant(roomId, othersIn(room), epoch, key)).length;
      },

      async grantToNew(roomId, room, epoch, key) {
        const known = given.get(`${roomId} ${epoch}`);
        const newcomers = othersIn(room).filter((user) => !known?.has(user));
        return (await grant(roomId, newcomers, epoch, key)).length;
      },

      async replaceLostKey(roomId) {
        const isUseless = async () => !(await c.rooms.writingKey(await c.getRoom(roomId)));
        if (await isLost(roomId, isUseless)) await c.rotateChannel(roomId);
      },
    },
  };
}
