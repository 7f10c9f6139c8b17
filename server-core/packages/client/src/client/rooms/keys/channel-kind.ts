/**
 * Whether anybody may read a channel. Its homeserver says so, and would get the keys of a private one by that: what the user
 * and the channel's managers have said last counts, and travels with its keys.
 */
import { fieldsOf, numberOr } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import { epochOf, isPublicChannel, type RoomView } from '../room-view.ts';
import { managersOf } from './circle.ts';

/** Every manager who knows of the opening says it with each later key. */
const ASKED_WRAPS = 10;
const NOTHING = { by: '', open: 0 };

/** In wrapped keys and between own devices: the epoch since which it is so. Older versions say 1 for "closed". */
export interface KindWord {
  readonly closed?: number;
  readonly open?: number;
}

export interface ChannelKind {
  /** As this device knows it, since the first view at the latest. A group is closed. */
  kindOf(keyRoom: string): KindWord;
  /** What is older than the newest word is passed over. */
  learnKind(roomId: string, word: unknown): void;
  noteKind(room: RoomView): void;
  /** Everybody may know the keys that it has: it was closed since they were made. */
  hasOpenKeys(room: RoomView): boolean;
  /** This device has just made the key of that epoch: whoever names a later one can't have it changed again and again. */
  noteOwnKey(roomId: string, epoch: number): void;
  /** A private channel is said to be open: one of its managers may have told it with these keys. */
  learnOpening(room: RoomView, wraps: readonly (readonly [epoch: string, wrapped: unknown])[]): Promise<void>;
}

export function channelKind(c: Client): ChannelKind {
  const isClosed = (roomId: string): boolean => c._privateChannels.has(roomId) || c._groups.has(roomId);
  const sinceOf = (roomId: string): number => c._kindSince.get(roomId) ?? 0;
  const newestHeld = (roomId: string): number => Number(Object.keys(c.rooms.keys.of(roomId)).at(-1) ?? 0);

  function set(roomId: string, isOpen: boolean, since: number): void {
    c._kindSince.set(roomId, since);
    if (isOpen) c._privateChannels.delete(roomId);
    else c._privateChannels.add(roomId);
  }

  return {
    kindOf(keyRoom) {
      const since = Math.max(sinceOf(keyRoom), 1);
      if (isClosed(keyRoom)) return { closed: since };
      return c._kindSince.has(keyRoom) ? { open: since } : {};
    },

    learnKind(roomId, word) {
      const { closed, open } = fieldsOf(word);
      if (closed && numberOr(closed, 1) >= sinceOf(roomId)) set(roomId, false, numberOr(closed, 1));
      if (numberOr(open, 0) > sinceOf(roomId)) set(roomId, true, numberOr(open, 0));
    },

    noteKind(room) {
      if (room.type !== 'channel' || isClosed(room.id)) return;
      const wasOpen = c._kindSince.has(room.id);
      const isOpen = isPublicChannel(room);
      if (!isOpen) set(room.id, false, wasOpen ? Math.max(newestHeld(room.id) + 1, sinceOf(room.id)) : 0);
      else if (!wasOpen) set(room.id, true, 0);
    },

    hasOpenKeys: (room) =>
      room.type === 'channel' &&
      isClosed(room.id) &&
      Math.max(epochOf(room), newestHeld(room.id)) < sinceOf(room.id),

    noteOwnKey(roomId, epoch) {
      if (epoch < sinceOf(roomId)) c._kindSince.set(roomId, epoch);
    },

    async learnOpening(room, wraps) {
      if (!isPublicChannel(room) || !isClosed(room.id)) return;
      for (const [epoch, wrapped] of wraps.slice(-ASKED_WRAPS)) {
        const place = { room: room.id, epoch: Number(epoch) };
        const { by, open } = await c.rooms.openWrap(String(wrapped), place).catch(() => NOTHING);
        if (open && (await c.rooms.makerAmong([...managersOf(room)], by)))
          c.rooms.learnKind(room.id, { open });
      }
    },
  };
}
