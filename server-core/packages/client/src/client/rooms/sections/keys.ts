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
  /** Loads the keys of a closed section. Never fails. `force` is ignored: hosts of earlier releases pass it. */
  ensureSecKeys(roomId: string, sec: string, force?: boolean): Promise<EpochKeys>;
  /** Gives the section a new key, unless another reader has done so since the epoch `expect`. */
  secRotate(roomId: string, sec: string, expect?: number): Promise<Rotation>;
  /** Gives the keys of closed sections to readers who lack them, or only to the user `asker`. */
  secHeal(roomId: string, room?: RoomView, asker?: string): Promise<SectionHeal[]>;
}

export interface SectionKeys {
  sectionRequest(roomId: string, op: string, fields?: Fields): Promise<Fields>;
}

/**
 * Whether a section has keys of its own. One that was closed and is open again still needs them for its older posts.
 */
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
    // This device may hold no key of the section yet. So the keys are loaded before they are given.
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
