/** Loads the keys of closed sections, and gives them to readers who lack them. */
import { joinedAfreshByName } from '@tarvesk/basics';
import { type Fields, fieldsOf } from '@tarvesk/wire';
import { canReadSec, secList, secOpen } from '../../../room-rights/index.ts';
import type { Client } from '../../types/client.ts';
import { secKeyRoom } from '../keys/circle.ts';
import type { EpochKeys } from '../keys/key-store.ts';
import type { Rotation } from '../keys/new-key.ts';
import { epochOf, type RoomView, type SectionView } from '../room-view.ts';

export type SectionHeal = { sec: string } & Rotation;

export interface SectionKeyMembers {
  /** All keys of the section that this user can have. Never fails. `force` has no effect: hosts of earlier releases give it. */
  ensureSecKeys(roomId: string, sec: string, force?: boolean): Promise<EpochKeys>;
  /** With `expect` only the first of several readers opens the epoch. */
  secRotate(roomId: string, sec: string, expect?: number): Promise<Rotation>;
  /** Gives the keys of closed sections to the readers who lack them, or to the one who asks. */
  secHeal(roomId: string, room?: RoomView, asker?: string): Promise<SectionHeal[]>;
}

export interface SectionKeys {
  sectionRequest(roomId: string, op: string, fields?: Fields): Promise<Fields>;
}

/** A section that was closed once still needs its keys when it is open again: older posts stay under them. */
const hasOwnKeys = (room: RoomView, section: SectionView): boolean =>
  !secOpen(room, section.id) || epochOf(section) >= 2;

export function sectionKeys(c: Client): SectionKeyMembers & { rooms: SectionKeys } {
  const once = joinedAfreshByName<EpochKeys>();

  async function load(roomId: string, sec: string): Promise<EpochKeys> {
    const keyRoom = secKeyRoom(roomId, sec);
    const lacking = { id: sec, ...c.rooms.keys.newestRun(keyRoom) };
    const { keys } = await c.rooms.sectionRequest(roomId, 'sec-keys', lacking).catch((): Fields => ({}));
    await c.rooms.takeWraps(keyRoom, fieldsOf(keys));
    return c.rooms.keys.of(keyRoom);
  }

  const isReader = (room: RoomView, section: SectionView, userId = c.userId): boolean =>
    hasOwnKeys(room, section) && canReadSec(room, section.id, userId);

  async function heal(room: RoomView, sec: string, asker?: string): Promise<Rotation> {
    // This device may have read nothing there yet, and hold no key.
    await c.ensureSecKeys(room.id, sec);
    return asker ? c.rooms.giveAgain(room, sec, asker) : c.rooms.giveKey(room, sec);
  }

  return {
    ensureSecKeys: (roomId, sec) => once(secKeyRoom(roomId, sec), () => load(roomId, sec)),
    secRotate: (roomId, sec, expect) => c.rooms.rotateKey(roomId, sec, expect),

    async secHeal(roomId, room, asker) {
      const view = room ?? (await c.getRoom(roomId));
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
    },
  };
}
