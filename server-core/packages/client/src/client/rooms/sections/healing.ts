/** Brings the keys of closed sections to readers who were let in while nobody gave them any. */
import { numberOr } from '@tarvesk/wire';
import { canReadSec, isManager, secList, secOpen } from '../../../room-rights/index.ts';
import { after, type Timer } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import { keptKeyWatch, lostKeyWatch } from '../keys/lost-key.ts';
import { secKeyRoom } from '../keys/origin.ts';
import { epochOf, type RoomView, type SectionView } from '../room-view.ts';
import type { SectionKeyReport } from './keys.ts';

const HEAL_AFTER_MS = 4000;

export type SectionHeal = { sec: string } & (SectionKeyReport | { epoch: number; already: true });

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

type Needs = Pick<Client, 'rooms' | 'ensureSecKeys' | 'getRoom' | 'secHeal' | 'secRotate' | 'userId'>;

/** Older posts of a section that was opened again stay under its own keys. */
const hasOwnKeys = (room: RoomView, section: SectionView): boolean =>
  !secOpen(room, section.id) || epochOf(section) >= 2;

export function sectionHealing(c: Needs): SectionHealingMembers & { rooms: SectionHealing } {
  const waiting = new Map<string, Timer>();
  const isLost = lostKeyWatch();
  const isKept = keptKeyWatch();

  async function heal(room: RoomView, section: SectionView): Promise<SectionHeal | null> {
    const sec = section.id;
    const epoch = epochOf(section);
    await c.ensureSecKeys(room.id, sec);
    const key = await c.rooms.sendingKey(room, { sec });
    if (key) return { sec, ...(await c.rooms.issueSectionKey(room.id, sec, epoch)) };

    if (!isManager(room, c.userId)) return null;
    const isUseless = async () =>
      (await c.rooms.isUnproven(room, sec)) ||
      (await c.rooms.sectionRequest(room.id, 'sec-missing', { id: sec })).holders === 0;
    if (!(await isLost(secKeyRoom(room.id, sec), isUseless))) {
      const { holders, total } = await c.rooms.sectionRequest(room.id, 'sec-missing', { id: sec });
      const tryAgain = () => c.secHeal(room.id).catch(() => []);
      const isAlone = holders === 1 && numberOr(total, 0) > 1;
      if (!isAlone || !isKept(`${secKeyRoom(room.id, sec)} ${epoch}`, tryAgain)) return null;
    }
    return { sec, ...(await c.secRotate(room.id, sec, epoch)) };
  }

  return {
    async secHeal(roomId, room) {
      const view = room ?? (await c.getRoom(roomId));
      const healed: SectionHeal[] = [];
      for (const section of secList(view)) {
        // A stale key is changed by whoever writes next.
        const isDue =
          hasOwnKeys(view, section) && !section.keyStale && canReadSec(view, section.id, c.userId);
        const result = isDue && (await heal(view, section).catch(() => null));
        if (result) healed.push(result);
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
