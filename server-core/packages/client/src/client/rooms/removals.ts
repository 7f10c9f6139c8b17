/** Whom this user has removed from rooms: a homeserver that names them again must not have them read on. */
import { fieldsOf, isFields, numberOr } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import { keepNewest, setNewest } from '../../util/newest.ts';
import type { Client } from '../types/client.ts';
import { keyHoldersOf, type RoomView } from './room-view.ts';

/** Each costs a hundred bytes in every saved state. */
const MAX = 2000;
/** Earlier versions have noted no more, and take anything else for `SHOWN`. */
const REMOVED = 0;
/** The host knows that the user is said to be back, and the room's home that he had been removed. */
const SHOWN = 1;

/** When, and whether for good. Without `ban` he was a channel's reader, who keeps its key and may come back by himself. */
export type Removal = typeof REMOVED | typeof SHOWN | { readonly at: number; readonly ban?: boolean };

const isOut = (removal: Removal): boolean => !isFields(removal) || removal.ban !== undefined;

export const readRemoval = (value: unknown): Removal => {
  const { at, ban } = fieldsOf(value);
  return isFields(value) ? { at: numberOr(at, 0), ban: ban === true } : REMOVED;
};

export interface Removals {
  noteRemoved(roomId: string, userId: string, removal: Removal): void;
  /** The user has let them in again. */
  forgetRemoved(roomId: string, userId: string): void;
  /** Who is to get nothing. */
  removedFrom(roomId: string): string[];
  removalOf(roomId: string, userId: string): Removal | undefined;
  /**
   * The view with `removed`, who gets nothing although it names them. Somebody else may have let them in: the host is shown
   * the first view that says so, and once the room's home has said that it wasn't a restore, the next one counts.
   */
  withRemoved(room: RoomView): RoomView;
  /** Resolves when the home has answered. */
  removalsJudged(roomId: string): Promise<unknown>;
}

export function removals(c: Client): Removals {
  const nameOf = (roomId: string, userId: string): string => `${roomId} ${userId}`;
  const judged = new Map<string, Promise<void>>();

  /** A restore undoes removals: then the user is removed again. */
  async function judge(roomId: string, userId: string): Promise<void> {
    const name = nameOf(roomId, userId);
    const removal = c._removed.get(name);
    const isBack = () => {
      if (c._removed.get(name) === removal) c._removed.set(name, SHOWN);
    };
    if (!isFields(removal)) return isBack();
    try {
      const { undone } = await c.rooms.post('removal-undone', { roomId, userId, ...removal });
      if (undone !== true) return isBack();
    } catch (error) {
      // Older homeservers don't know the question. The next view asks one that was silent.
      if (!c.net.mayPassLater(error)) isBack();
      return;
    }
    // The restore may have undone the right to it as well: once that is given anew, the next view has him removed.
    await attempt(() => (removal.ban ? c.banMember : c.kickMember)(roomId, userId, removal.at));
  }

  return {
    noteRemoved(roomId, userId, removal) {
      setNewest(c._removed, nameOf(roomId, userId), removal, MAX + 1);
      if (c._removed.size <= MAX) return;
      // Nobody else keeps those who are out from the keys.
      const reader = [...c._removed].find(([, one]) => !isOut(one));
      if (reader) c._removed.delete(reader[0]);
      keepNewest(c._removed, MAX);
    },
    forgetRemoved(roomId, userId) {
      // The next start would take him for one whom only a restore has let in.
      if (c._removed.delete(nameOf(roomId, userId))) c.delivery.track({});
    },
    removalOf: (roomId, userId) => c._removed.get(nameOf(roomId, userId)),

    removedFrom(roomId) {
      const start = nameOf(roomId, '');
      const entries = [...c._removed].filter(([name, removal]) => name.startsWith(start) && isOut(removal));
      return entries.map(([name]) => name.slice(start.length));
    },

    withRemoved(room) {
      const known = c.rooms.removedFrom(room.id);
      const holders = new Set(known.length > 0 ? keyHoldersOf(room) : []);
      const removed: string[] = [];
      for (const userId of known) {
        const name = nameOf(room.id, userId);
        const isShown = c._removed.get(name) === SHOWN;
        if (!holders.has(userId)) {
          if (isShown) c._removed.set(name, REMOVED);
        } else if (isShown) c.rooms.forgetRemoved(room.id, userId);
        else {
          removed.push(userId);
          judged.set(name, judged.get(name) ?? judge(room.id, userId).finally(() => judged.delete(name)));
        }
      }
      return removed.length > 0 ? { ...room, removed } : room;
    },

    removalsJudged: (roomId) =>
      Promise.all(c.rooms.removedFrom(roomId).map((userId) => judged.get(nameOf(roomId, userId)))),
  };
}
