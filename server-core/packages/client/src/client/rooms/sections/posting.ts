/** Into which section a message goes, and whether this user may write there. */
import { AppError } from '@tarvesk/basics';
import { asText } from '@tarvesk/wire';
import { canReadSec, secById, secPostAllowed, sectionsSupported } from '../../../room-rights/index.ts';
import type { Client } from '../../types/client.ts';
import type { RoomView } from '../room-view.ts';

const GONE = 'Подпапка не найдена (удалена или подпапки выключены)';

export interface SectionPostingMembers {
  /** Notes which section the host has open; empty for the main chat. Messages that name no section go there. */
  setSendSection(roomId: string, sec: string | null): void;
}

export interface SectionPosting {
  /**
   * The section for a message: the one in `options`, or the one that the host has open. To be called before anything
   * else, as the user may open another section while a file is uploaded.
   */
  chosenSection(roomId: string, options: object | null): string | null;
  /**
   * Gives the section for a message, or null in a group that shares no key and so has no sections. Raises if this
   * device holds a key of such a group.
   */
  sectionFor(room: RoomView, chosen: string | null): string | null;
  /** Raises when the user may not write into the section. The rules of the room are not checked here. */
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
        // This device holds a shared key of the group, though the homeserver says that there is none. Without a
        // section, everybody in the group would read the message.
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
