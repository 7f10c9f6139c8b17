/** Whom this user has removed from rooms: a homeserver that names them again must not have them read on. */
import { joinedAfreshByName, joinedByName } from '@tarvesk/basics';
import { isFields, numberOr } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import { keepNewest, setNewest } from '../../util/newest.ts';
import type { Client } from '../types/client.ts';
import { keyHoldersOf, type RoomView } from './room-view.ts';

/** Each costs a hundred bytes in every saved state. */
const MAX = 2000;
/** When, and whether for good. Without `ban` he was a channel's reader, who keeps its key and may come back by himself. */
export interface Removal {
  readonly at: number;
  readonly ban?: boolean;
}

const isOut = ({ ban }: Removal): boolean => ban !== undefined;

/** Earlier versions have noted no more than that somebody is out. */
export const readRemoval = (value: unknown): Removal =>
  isFields(value)
    ? { at: numberOr(value.at, 0), ...('ban' in value && { ban: value.ban === true }) }
    : { at: 0, ban: false };

export interface Removals {
  noteRemoved(roomId: string, userId: string, removal: Removal): void;
  /** The user has let them in again. */
  forgetRemoved(roomId: string, userId: string): void;
  /** Who is to get nothing. */
  removedFrom(roomId: string): string[];
  removalOf(roomId: string, userId: string): Removal | undefined;
  /**
   * The view with `removed`, who gets nothing although it names them. Somebody else may have let them in: that counts once the
   * room's home has said that it wasn't a restore.
   */
  withRemoved(room: RoomView): RoomView;
  /** Resolves when the home has answered. */
  removalsJudged(room: RoomView): Promise<unknown>;
}

export function removals(c: Client): Removals {
  const nameOf = (roomId: string, userId: string): string => `${roomId} ${userId}`;
  const once = joinedByName<void>();
  /** Somebody else may have let in hundreds. */
  const lookAgain = joinedAfreshByName<RoomView>();

  /** A restore undoes removals: then the user is removed again. */
  async function judge(roomId: string, userId: string): Promise<void> {
    const removal = c.rooms.removalOf(roomId, userId);
    if (!removal) return;
    let isUndone = false;
    try {
      const { undone } = await c.rooms.post('removal-undone', { roomId, userId, ...removal });
      isUndone = undone === true;
    } catch (error) {
      // Older homeservers don't know the question. The next view asks one that was silent.
      if (c.net.mayPassLater(error)) return;
    }
    if (isUndone) {
      // The restore may have undone the right to it as well: once that is given anew, the next view has him removed.
      await (removal.ban ? c.banMember : c.kickMember)(roomId, userId, removal.at);
      return;
    }
    // Somebody has let him in, unless the view that says so was on its way since before.
    const { removed } = await lookAgain(roomId, () => c.getRoom(roomId));
    const isSame = c.rooms.removalOf(roomId, userId) === removal;
    if (isSame && removed?.includes(userId)) c.rooms.forgetRemoved(roomId, userId);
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
      const removed = known.filter((userId) => holders.has(userId));
      if (removed.length === 0) return room;
      const view = { ...room, removed };
      void c.rooms.removalsJudged(view);
      return view;
    },

    removalsJudged: ({ id, removed = [] }) =>
      Promise.all(removed.map((userId) => once(nameOf(id, userId), () => attempt(() => judge(id, userId))))),
  };
}
