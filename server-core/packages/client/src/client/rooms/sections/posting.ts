/** Into which section a message goes, and whether this user may write there. */
import { AppError } from '@tarvesk/basics';
import { asText } from '@tarvesk/wire';
import { canReadSec, secById, secPostAllowed, sectionsSupported } from '../../../room-rights/index.ts';
import type { Client } from '../../types/client.ts';
import type { RoomView } from '../room-view.ts';

const GONE = 'Подпапка не найдена (удалена или подпапки выключены)';

export interface SectionPostingMembers {
  /** The section that the host has open: sends without a choice of their own go there. Empty: the main chat. */
  setSendSection(roomId: string, sec: string | null): void;
}

export interface SectionPosting {
  /**
   * The section that the host names, or has open now; an empty name is the main chat. To be called before any waiting: the user may
   * have another one open by the time that a file is uploaded.
   */
  chosenSection(roomId: string, options: object | null): string | null;
  /** The chosen section, or null in a group that shares no key. Raises if this device holds a key of such a group. */
  sectionFor(room: RoomView, chosen: string | null): string | null;
  /** Raises when this user may not write into the section. It doesn't look at the rules of the room. */
  assertMayPost(room: RoomView, sec: string): void;
}

export function sectionPosting(c: Client): SectionPostingMembers & { rooms: SectionPosting } {
  const chosen = new Map<string, string>();

  return {
    setSendSection(roomId, sec) {
      if (sec) chosen.set(roomId, String(sec));
      else chosen.delete(roomId);
    },

    rooms: {
      chosenSection: (roomId, options) =>
        options && 'sec' in options ? asText(options.sec) || null : (chosen.get(roomId) ?? null),

      sectionFor(room, sec) {
        if (!sec || sectionsSupported(room)) return sec;
        // The homeserver denies the key. Everybody in the group would read what is meant for a section.
        if (c.rooms.keys.has(room.id)) throw new AppError(GONE, { code: 'sec-gone' });
        return null;
      },

      assertMayPost(room, sec) {
        if (!room.sectionsOn || !secById(room, sec)) {
          throw new AppError(GONE, { code: 'sec-gone' });
        }
        if (!canReadSec(room, sec, c.userId))
          throw new AppError('Нет доступа к подпапке', { code: 'sec-denied' });
        if (secPostAllowed(room, sec, c.userId) === false) {
          throw new AppError('В этой подпапке пишут только её владельцы', { code: 'sec-owners' });
        }
      },
    },
  };
}
