/** Creates rooms and changes who is in them. Every such change also decides who holds the room's keys. */
import { hexToBytes } from '@tarvesk/crypto/bytes';
import { CLIENT, type Fields } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import type { Client } from '../types/client.ts';
import { GRANT_PATH } from './keys/channel-rotation.ts';
import { epochOf, isSharedKeyGroup, type RoomView, roomView } from './room-view.ts';

/** The room after an invitation, with the number of keys that the invited user was given. */
export type Invitation = RoomView & { readonly _keysGranted?: number };

export interface MembershipMembers {
  /** New groups share one key: set by the host. */
  largeGroups?: boolean;

  createGroup(name: string, options?: { gk?: boolean }): Promise<RoomView>;
  createChannel(name: string): Promise<RoomView>;
  invite(roomId: string, userId: string): Promise<Invitation>;
  banMember(roomId: string, userId: string): Promise<RoomView>;
  setRoomSettings(roomId: string, settings: Fields): Promise<RoomView>;
}

type Needs = Pick<
  Client,
  | '_gkRooms'
  | '_groups'
  | '_post'
  | '_staleChannels'
  | 'rooms'
  | 'grantKeysTo'
  | 'largeGroups'
  | 'rotateChannel'
  | 'rotateGk'
  | 'userId'
>;

export function membership(c: Needs): MembershipMembers {
  const change = async (path: string, body: Fields): Promise<RoomView> =>
    roomView(await c._post(`${CLIENT}rooms/${path}`, body));

  /** The room exists by now, so nothing here may fail: other devices of the account get the key from this one. */
  async function makeFirstKey(room: RoomView): Promise<void> {
    const epoch = epochOf(room);
    const key = c.rooms.keys.create(room.id, epoch);
    await attempt(async () => {
      const wrapped = await c.rooms.wrapFor(c.userId, hexToBytes(key));
      await c._post(GRANT_PATH, { roomId: room.id, grants: [{ userId: c.userId, epoch, wrapped }] });
    });
  }

  /** Cuts off who was removed. If it fails, it is done before the next message: in a group by anybody, else by this device. */
  async function changeKey(room: RoomView): Promise<void> {
    if (room.type === 'channel') c._staleChannels.add(room.id);
    await attempt(async () => {
      if (room.type === 'channel') await c.rotateChannel(room.id);
      else if (isSharedKeyGroup(room)) await c.rotateGk(room.id);
    });
  }

  return {
    async createGroup(name, { gk = c.largeGroups === true } = {}) {
      const room = await change('create', { type: 'group', name, gk: Boolean(gk) });
      c._groups.add(room.id);
      if (!isSharedKeyGroup(room)) return room;
      c._gkRooms.add(room.id);
      await makeFirstKey(room);
      return room;
    },

    async createChannel(name) {
      const room = await change('create', { type: 'channel', name });
      await makeFirstKey(room);
      return room;
    },

    async invite(roomId, userId) {
      const room = await change('invite', { roomId, userId });
      if (room.type !== 'channel' && !isSharedKeyGroup(room)) return room;
      // Whoever gets no key now asks for it later.
      return { ...room, _keysGranted: await c.grantKeysTo(roomId, userId, room).catch(() => 0) };
    },

    async banMember(roomId, userId) {
      const room = await change('ban', { roomId, userId });
      await changeKey(room);
      return room;
    },

    async setRoomSettings(roomId, settings) {
      const room = await change('settings', { roomId, settings });
      // The homeserver knew the key of the public channel.
      if (settings.privacy === 'private' && room.type === 'channel') await changeKey(room);
      return room;
    },
  };
}
