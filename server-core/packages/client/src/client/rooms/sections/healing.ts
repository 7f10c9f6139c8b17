/** Brings the keys of closed sections to readers who were let in while nobody gave them any. */
import { canReadSec, secList, secOpen } from '../../../room-rights/index.ts';
import { after, type Timer } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import type { Rotation } from '../keys/hand-out.ts';
import { epochOf, type RoomView, type SectionView } from '../room-view.ts';

const HEAL_AFTER_MS = 4000;

export type SectionHeal = { sec: string } & Rotation;

export interface SectionHealingMembers {
  secHeal(roomId: string, room?: RoomView): Promise<SectionHeal[]>;
}

export interface SectionHealing {
  /** Rooms with sections that have, or had, keys of their own. */
  withSections: Set<string>;
  noteSections(room: RoomView): void;
  /** A while later, so that not every reader's device does the same at once. */
  healSectionsSoon(roomId: string): void;
}

/** Older posts of a section that was opened again stay under its own keys. */
const hasOwnKeys = (room: RoomView, section: SectionView): boolean =>
  !secOpen(room, section.id) || epochOf(section) >= 2;

export function sectionHealing(c: Client): SectionHealingMembers & { rooms: SectionHealing } {
  const waiting = new Map<string, Timer>();

  async function heal(room: RoomView, sec: string): Promise<Rotation | null> {
    await c.ensureSecKeys(room.id, sec);
    const isHeld = await c.rooms.sendingKey(room, { sec });
    return isHeld ? c.rooms.giveKey(room, sec) : c.rooms.replaceLostKey(room, sec);
  }

  return {
    async secHeal(roomId, room) {
      const view = room ?? (await c.getRoom(roomId));
      const healed: SectionHeal[] = [];
      for (const section of secList(view)) {
        // A stale key is changed by whoever writes next.
        const isDue =
          hasOwnKeys(view, section) && !section.keyStale && canReadSec(view, section.id, c.userId);
        const result = isDue && (await heal(view, section.id).catch(() => null));
        if (result) healed.push({ sec: section.id, ...result });
      }
      return healed;
    },

    rooms: {
      withSections: new Set(),

      noteSections(room) {
        if (secList(room).some((section) => hasOwnKeys(room, section))) c.rooms.withSections.add(room.id);
        else c.rooms.withSections.delete(room.id);
      },

      healSectionsSoon(roomId) {
        waiting.get(roomId)?.stop();
        const delay = HEAL_AFTER_MS + Math.floor(Math.random() * HEAL_AFTER_MS);
        const timer = after(delay, () => {
          waiting.delete(roomId);
          return c.secHeal(roomId);
        });
        waiting.set(roomId, timer);
      },
    },
  };
}
