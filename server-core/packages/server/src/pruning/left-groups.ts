/** Groups that everybody has left: after half a year they go, with their journals and files. */
import { DAY_MS } from '@tarvesk/basics';
import type { PruningParts } from './periods.ts';

const KEPT_MS = 180 * DAY_MS;

export const createLeftGroups = ({ store, storage, now }: PruningParts) =>
  /** Each step gives how many went. */
  function* pruneLeftGroups(): Generator<number> {
    for (const id of store.emptyRoomIds()) {
      const room = store.getRoom(id);
      if (room?.type !== 'group') continue;
      // Older releases have noted no time, and a clock may have been put back.
      const leftAt = Math.min(room.leftAt ?? now(), now());
      if (leftAt !== room.leftAt) store.saveRoom({ ...room, leftAt });
      const isOver = now() - leftAt > KEPT_MS;
      yield Number(isOver);
      if (!isOver) continue;
      store.deleteRoom(id);
      store.logDel('left-group', { target: id, n: 1, detail: 'в группе полгода никого нет' });
      void storage.removeOfChat(id, now());
      yield* store.eraseRest(id);
    }
  };
