/** Creates rooms and changes who is in them. Every such change also decides who holds the room's keys. */
import { CLIENT, type Fields } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import type { Client } from '../types/client.ts';
import { epochOf, isSharedKeyGroup, type RoomView, roomView } from './room-view.ts';

/** The room after an invitation, with the number of keys that the invited user was given. */
export type Invitation = RoomView & { readonly _keysGranted?: number };

export interface MembershipMembers {
  /** New groups share one key: set by the host. */
  largeGroups?: boolean;

  createGroup(name: string, options?: { gk?: boolean }): Promise<RoomView>;
  createChannel(name: string): Promise<RoomView>;
  invite(roomId: string, userId: string): Promise<Invitation>;
  kickMember(roomId: string, userId: string): Promise<RoomView>;
  banMember(roomId: string, userId: string): Promise<RoomView>;
  transferRoom(roomId: string, newOwner: string): Promise<RoomView>;
  setRoomSettings(roomId: string, settings: Fields): Promise<RoomView>;
}

export function membership(c: Client): MembershipMembers {
  const change = async (path: string, body: Fields): Promise<RoomView> =>
    roomView(await c._post(`${CLIENT}rooms/${path}`, body));

  /** Cuts off who was removed. If it fails, it is done before the next message: in a group by anybody, else by this device. */
  async function changeKey(room: RoomView): Promise<void> {
    if (room.type === 'channel') {
      c._staleChannels.add(room.id);
      // The device may end before the new key is made.
      c.delivery.track({});
    }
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
      await c.rooms.createKey(room.id, null, epochOf(room));
      return room;
    },

    async createChannel(name) {
      const room = await change('create', { type: 'channel', name });
      await c.rooms.createKey(room.id, null, epochOf(room));
      return room;
    },

    async invite(roomId, userId) {
      const room = await change('invite', { roomId, userId });
      if (room.type !== 'channel' && !isSharedKeyGroup(room)) return room;
      // Whoever gets no key now asks for it later.
      return { ...room, _keysGranted: await c.grantKeysTo(roomId, userId, room).catch(() => 0) };
    },

    async kickMember(roomId, userId) {
      const room = await change('kick', { roomId, userId });
      // In a channel only a ban changes the key.
      if (isSharedKeyGroup(room)) await changeKey(room);
      return room;
    },

    async banMember(roomId, userId) {
      const room = await change('ban', { roomId, userId });
      await changeKey(room);
      return room;
    },

    async transferRoom(roomId, newOwner) {
      // Afterwards nobody could: closed sections and older epochs would stay unreadable for all.
      await c.rooms.handOverKeys(await c.getRoom(roomId), newOwner);
      return change('transfer', { roomId, newOwner });
    },

    async setRoomSettings(roomId, settings) {
      const room = await change('settings', { roomId, settings });
      if (room.type !== 'channel') return room;
      // The homeserver knew the key of the public channel.
      if (settings.privacy === 'private') await changeKey(room);
      if (settings.privacy === 'public') {
        c._privateChannels.delete(roomId);
        const key = await c.rooms.sendingKey(room);
        if (key) await c.rooms.publishKey(room, epochOf(room), key);
      }
      return room;
    },
  };
}
