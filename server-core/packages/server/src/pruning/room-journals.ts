/** Deletes old posts and comments of rooms, and tells the people there which ones. */
import { errorMessage } from '@tarvesk/basics';
import { keepSet, type RoomRecord, unpinGone } from '../rooms/index.ts';
import type { RemovedPost } from '../store/index.ts';
import type { PruningParts } from './periods.ts';

/** The most posts, and the most comments, that one pass deletes in a room. */
const MAX_A_ROOM = 5000;
const A_STEP = 500;

export function createRoomJournals({ store, rooms, periods, now, log }: PruningParts) {
  function* pruneComments(room: RoomRecord, cutoff: number, ttl: string): Generator<number> {
    let n = 0;
    for (let last = A_STEP; last === A_STEP && n < MAX_A_ROOM; n += last) {
      const gone = store.commentsPruneOlder(room.id, cutoff, A_STEP);
      rooms.tellHomes(room, gone);
      last = gone.length;
      yield 0;
    }
    if (n) store.logDel('retention-room', { target: room.id, n, detail: `комментарии, срок комнаты ${ttl}` });
  }

  /** Deletes some posts, with their pins and keep marks. The room is read again, since it may have changed. */
  const prunePosts = (roomId: string, cutoff: number) =>
    store._tx(() => {
      const room = store.getRoom(roomId);
      if (!room || !periods.explicitTtl(room.retention)) return { posts: [], unmarked: false };
      const keep = keepSet(room);
      const posts = store.pruneChannelPostsOlder(roomId, cutoff, A_STEP + keep.size, keep);
      const unmarked = unpinGone(
        room,
        posts.map(({ msgId }) => msgId),
      );
      if (unmarked) store.saveRoom(room);
      return { posts, unmarked };
    });

  function* pruneRoom(roomId: string): Generator<number> {
    const timed = store.getRoom(roomId);
    const ttl = periods.explicitTtl(timed?.retention);
    if (!timed || !ttl || !rooms.isRoomLocal(roomId)) return;
    const cutoff = now() - periods.secondsOf(ttl) * 1000;
    yield* pruneComments(timed, cutoff, ttl);

    const gone: RemovedPost[] = [];
    let unmarked = false;
    while (gone.length < MAX_A_ROOM) {
      const step = prunePosts(roomId, cutoff);
      if (step.posts.length === 0) break;
      gone.push(...step.posts);
      unmarked ||= step.unmarked;
      yield step.posts.length;
    }
    const room = gone.length > 0 && store.getRoom(roomId);
    if (!room) return;
    store.logDel('retention-room', { target: roomId, n: gone.length, detail: `срок комнаты ${ttl}` });
    if (unmarked) rooms.broadcastRoomSettings(room);
    rooms.tellHomes(room, gone, cutoff);
  }

  return {
    /** Gives the number of deleted posts after each step. */
    *pruneRoomJournals(roomIds: Iterable<string>): Generator<number> {
      for (const roomId of roomIds) {
        try {
          yield* pruneRoom(roomId);
        } catch (error) {
          log(`удаление старого в ${roomId}: ${errorMessage(error)}`);
        }
      }
    },
  };
}

export type RoomJournals = ReturnType<typeof createRoomJournals>;
