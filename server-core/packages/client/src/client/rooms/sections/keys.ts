/** The keys of closed sections: where they come from, and how they come to readers who were let in while nobody gave them any. */
import { inParallel, joinedAfreshByName } from '@tarvesk/basics';
import { type Fields, fieldsOf } from '@tarvesk/wire';
import { canReadSec, secById, secList, secOpen } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import type { Client } from '../../types/client.ts';
import { currentEpoch, managersOf, secKeyRoom } from '../keys/circle.ts';
import type { Rotation } from '../keys/hand-out.ts';
import { unprovenWrapper } from '../keys/held-key.ts';
import type { EpochKeys } from '../keys/key-store.ts';
import { epochOf, type RoomView, type SectionView } from '../room-view.ts';

const WORKERS = 8;

export type SectionHeal = { sec: string } & Rotation;

export interface SectionKeyMembers {
  /** All keys of the section that this user can have. Never fails. `force`: hosts of earlier versions say it. */
  ensureSecKeys(roomId: string, sec: string, force?: boolean): Promise<EpochKeys>;
  /** With `expect` only the first of several readers opens the epoch. */
  secRotate(roomId: string, sec: string, expect?: number): Promise<Rotation>;
  /** Gives the keys of closed sections to the readers who lack them, or to the one who asks. */
  secHeal(roomId: string, room?: RoomView, asker?: string): Promise<SectionHeal[]>;
}

export interface SectionKeys {
  sectionRequest(roomId: string, op: string, fields?: Fields): Promise<Fields>;
  /** The view once the names are read of those of the sections that were closed, and are open as the homeserver says. */
  withOpenings(room: RoomView, sections?: readonly SectionView[]): Promise<RoomView>;
}

/** Older posts of a section that was opened again stay under its own keys. */
const hasOwnKeys = (room: RoomView, section: SectionView): boolean =>
  !secOpen(room, section.id) || epochOf(section) >= 2;

export function sectionKeys(c: Client): SectionKeyMembers & { rooms: SectionKeys } {
  const once = joinedAfreshByName<EpochKeys>();

  /**
   * Once a manager has left, nobody can tell any more that he has given a key. Whether one of the others has is looked up by who
   * writes: if each reader did so, a thousand of them would take a million requests.
   */
  async function proveNewest(roomId: string, sec: string): Promise<void> {
    const keyRoom = secKeyRoom(roomId, sec);
    const { keys } = c.rooms;
    const proven = keys.proven(keyRoom).at(-1)?.epoch ?? 0;
    const later = Object.keys(keys.of(keyRoom))
      .map(Number)
      .filter((epoch) => epoch > proven);
    if (later.length === 0) return;
    const room = await c.getRoom(roomId);
    const readers = [...managersOf(room)].filter((user) => canReadSec(room, sec, user));
    // The newest of each: anybody can make thousands, so each manager is asked about once for all of them.
    const byMaker = new Map(later.map((epoch) => [unprovenWrapper(keys.held(keyRoom, epoch)), epoch]));
    await inParallel(readers, WORKERS, async (user) => {
      const maker = await c.rooms.identityOf(user);
      const epoch = byMaker.get(maker) ?? 0;
      const key = keys.held(keyRoom, epoch);
      if (!key || unprovenWrapper(key) !== maker) return;
      keys.judge(keyRoom, epoch, key, user);
      // It may prove that everybody reads there.
      if (secById(room, sec)?.isToldOpen) await c.getRoom(roomId);
    });
  }

  async function load(roomId: string, sec: string): Promise<EpochKeys> {
    const keyRoom = secKeyRoom(roomId, sec);
    const lacking = { id: sec, ...c.rooms.keys.newestRun(keyRoom) };
    const { keys } = await c.rooms.sectionRequest(roomId, 'sec-keys', lacking).catch((): Fields => ({}));
    await c.rooms.takeWraps(keyRoom, fieldsOf(keys));
    void attempt(() => proveNewest(roomId, sec));
    return c.rooms.keys.of(keyRoom);
  }

  const isReader = (room: RoomView, section: SectionView, userId = c.userId): boolean =>
    hasOwnKeys(room, section) && canReadSec(room, section.id, userId);

  async function heal(room: RoomView, sec: string, asker?: string): Promise<Rotation> {
    // This device may never have read there.
    await c.ensureSecKeys(room.id, sec);
    // Whoever has given it may have left: all the others are asked about once, so that it is given as a proven one.
    const held = c.rooms.keys.held(secKeyRoom(room.id, sec), currentEpoch(room, sec));
    if (held?.state !== 'refused') await c.rooms.sendingKey(room, { sec });
    return asker ? c.rooms.giveAgain(room, sec, asker) : c.rooms.giveKey(room, sec);
  }

  return {
    ensureSecKeys: (roomId, sec) => once(secKeyRoom(roomId, sec), () => load(roomId, sec)),
    secRotate: (roomId, sec, expect) => c.rooms.rotateKey(roomId, sec, expect),

    async secHeal(roomId, room, asker) {
      const view = await c.rooms.withOpenings(room ?? (await c.getRoom(roomId)));
      const healed: SectionHeal[] = [];
      for (const section of secList(view)) {
        const isDue = isReader(view, section) && isReader(view, section, asker);
        const result = isDue && (await heal(view, section.id, asker).catch(() => null));
        if (result) healed.push({ sec: section.id, ...result });
      }
      return healed;
    },

    rooms: {
      sectionRequest: (roomId, op, fields = {}) => c.rooms.post('sec', { op, roomId, ...fields }),

      async withOpenings(room, sections = secList(room)) {
        if (!sections.some(({ isToldOpen }) => isToldOpen)) return room;
        await c.ensureChannelKeys(room.id);
        return c.getRoom(room.id);
      },
    },
  };
}
