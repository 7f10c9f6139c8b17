/** Decides when the key of a room or a closed section has to be changed, and has it changed. */
import { AppError } from '@tarvesk/basics';
import { canReadSec, isManager, secById, secList } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import { pause } from '../../../util/timers.ts';
import { replacedAt } from '../../devices/contacts/record.ts';
import type { Client } from '../../types/client.ts';
import type { RoomView } from '../room-view.ts';
import { currentEpoch, isStale, keyRoomOf, readersOf } from './circle.ts';
import { NO_EPOCH, type Rotation } from './hand-out.ts';

const ROTATION_TRIES = 3;

/** Whoever opens an epoch gives its key to his own account at once, and to the first readers within seconds. */
const HAND_OUT_MS = 2000;
/** After this time a single holder has ended, and gives it to nobody any more. */
const ALONE_MS = 60_000;
/** So that not every manager opens an epoch of his own. */
const SPREAD_MS = 15_000;

/** Everywhere `sec` is a closed section; null: the whole room. */
export interface KeyRenewal {
  /** The epoch to write in: whoever has left holds a stale key, so this device changes it, unless another one was faster. */
  freshEpoch(room: RoomView, sec: string | null, tries?: number): Promise<number>;
  /** After a change by this user: keys of sections that somebody has held who may not read there now are not used any more. */
  noteShutOut(before: RoomView, after: RoomView): void;
  /** Somebody else may have got the keys that were made since, in a member's place: this user's rooms get others before he writes. */
  renewKeysSince(time: number): void;
  /** A manager who lacks the key opens the next epoch when nobody can give him this one, or vouch for it. */
  replaceLostKey(room: RoomView, sec: string | null): Promise<Rotation | null>;
}

export function keyRenewal(c: Client): KeyRenewal {
  /** Keys that may be lost, with their epochs. */
  const watched = new Set<string>();

  /** Somebody else stood in a reader's place when the key was made. */
  function isKnownToOthers(room: RoomView, sec: string | null): boolean {
    const key = c.rooms.keys.held(keyRoomOf(room.id, sec), currentEpoch(room, sec));
    return (
      key !== null && readersOf(room, sec).some((user) => key.newUntil < replacedAt(c.devices.known(user)))
    );
  }

  /** Somebody has left who holds the key. Of those whom this user has shut out the homeserver need not tell. */
  const mustChange = (room: RoomView, sec: string | null): boolean =>
    isStale(room, sec) ||
    (isManager(room, c.userId) &&
      (c._staleKeys.has(keyRoomOf(room.id, sec)) ||
        (!sec && c.rooms.hasOpenKeys(room)) ||
        isKnownToOthers(room, sec)));

  return {
    async freshEpoch(room, sec, tries = ROTATION_TRIES) {
      if (sec && !secById(room, sec)) throw new AppError('Подпапка удалена', { code: 'sec-gone' });
      const epoch = currentEpoch(room, sec);
      const isHeld = c.rooms.keys.held(keyRoomOf(room.id, sec), epoch) !== null;
      // Its age tells who may know it.
      if (!isHeld && isManager(room, c.userId) && !mustChange(room, sec))
        await c.rooms.circleOf(room.id, sec).load();
      if (!mustChange(room, sec)) return epoch;
      const old = [epoch, ...Object.keys(c.rooms.keys.of(keyRoomOf(room.id, sec))).map(Number)];
      try {
        const { epoch: opened } = await c.rooms.rotateKey(room.id, sec, epoch);
        if (!old.includes(opened)) return opened;
        throw new AppError(NO_EPOCH, { code: 'server-error' });
      } catch (error) {
        const fresh = await c.getRoom(room.id);
        // Perhaps one more has left since it was changed.
        const isDueAgain = currentEpoch(fresh, sec) > epoch && tries > 1;
        if (mustChange(fresh, sec) && !isDueAgain) throw error;
        return c.rooms.freshEpoch(fresh, sec, tries - 1);
      }
    },

    noteShutOut(before, after) {
      for (const { id } of secList(after)) {
        const keyRoom = keyRoomOf(after.id, id);
        const isOut = (userId: string): boolean => !canReadSec(after, id, userId);
        if (c.rooms.keys.has(keyRoom) && readersOf(before, id).some(isOut)) c._staleKeys.add(keyRoom);
      }
      // The device may end before the new keys are made.
      c.delivery.track({});
    },

    renewKeysSince(time) {
      for (const keyRoom of c.rooms.keys.names()) {
        // Anybody may read an open channel, and its owner would wait for new keys for all of its readers.
        if (c.rooms.kindOf(keyRoom).open) continue;
        const newest = Number(Object.keys(c.rooms.keys.of(keyRoom)).at(-1));
        const { newUntil = 0 } = c.rooms.keys.held(keyRoom, newest) ?? {};
        if (newUntil >= time && Number.isFinite(newUntil)) c._staleKeys.add(keyRoom);
      }
    },

    async replaceLostKey(room, sec) {
      const circle = c.rooms.circleOf(room.id, sec);
      const epoch = currentEpoch(room, sec);
      const name = `${circle.keyRoom} ${epoch}`;
      if (!isManager(room, c.userId)) return null;

      async function countHolders(): Promise<number> {
        const now = await c.getRoom(room.id);
        const isReplaced = currentEpoch(now, sec) !== epoch;
        if (isReplaced || (await c.rooms.writingKey(now, { sec }))) return Number.POSITIVE_INFINITY;
        // Nobody can vouch for the one that is held.
        if (c.rooms.keys.get(circle.keyRoom, epoch)) return 0;
        return (await circle.missing()).holders;
      }
      async function replaceAfter(ms: number, holders: number): Promise<Rotation | null> {
        await pause(ms);
        return (await countHolders()) <= holders ? c.rooms.rotateKey(room.id, sec, epoch) : null;
      }

      const holders = await countHolders();
      if (holders > 1 || watched.has(name)) return null;
      watched.add(name);
      const delay = holders === 0 ? HAND_OUT_MS : ALONE_MS + Math.random() * SPREAD_MS;
      const replacing = replaceAfter(delay, holders).finally(() => watched.delete(name));
      if (holders === 0) return replacing;
      void attempt(() => replacing);
      return null;
    },
  };
}
