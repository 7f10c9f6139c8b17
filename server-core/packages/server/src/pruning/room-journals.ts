/** Cuts back the journals of this server's rooms, and tells their people which posts went. */
import { errorMessage, inChunks } from '@tarvesk/basics';
import { keepSet, participantsOf, type RoomRecord, unpinGone } from '../rooms/index.ts';
import type { PruningParts } from './periods.ts';

/** What a long backlog loses in one pass. */
const MAX_A_ROOM = 5000;
const A_STEP = 500;
const IDS_AN_EVENT = 500;

export function createRoomJournals({ store, rooms, periods, now, log }: PruningParts) {
  function* pruneComments(roomId: string, cutoff: number, ttl: string): Generator<number> {
    let n = 0;
    for (let last = A_STEP; last === A_STEP && n < MAX_A_ROOM; n += last) {
      last = store.commentsPruneOlder(roomId, cutoff, A_STEP).length;
      yield 0;
    }
    if (n) store.logDel('retention-room', { target: roomId, n, detail: `комментарии, срок комнаты ${ttl}` });
  }

  /** Deletes some posts and their marks together. The room is read anew: it may have changed since the last step. */
  const prunePosts = (roomId: string, cutoff: number) =>
    store._tx(() => {
      const room = store.getRoom(roomId);
      if (!room || !periods.explicitTtl(room.retention)) return { n: 0, msgIds: [], unmarked: false };
      const keep = keepSet(room);
      const posts = store.pruneChannelPostsOlder(roomId, cutoff, A_STEP + keep.size, keep);
      const msgIds = posts.flatMap(({ msgId }) => msgId ?? []);
      const unmarked = unpinGone(room, msgIds);
      if (unmarked) store.saveRoom(room);
      return { n: posts.length, msgIds, unmarked };
    });

  function tell(room: RoomRecord, before: number, msgIds: readonly string[]): void {
    const people = participantsOf(room);
    for (const batch of inChunks(msgIds, IDS_AN_EVENT)) {
      rooms.notifyUsers(people, { type: 'room-pruned', roomId: room.id, before, msgIds: batch });
    }
  }

  function* pruneRoom(roomId: string): Generator<number> {
    const ttl = periods.explicitTtl(store.getRoom(roomId)?.retention);
    if (!ttl || !rooms.isRoomLocal(roomId)) return;
    const cutoff = now() - periods.secondsOf(ttl) * 1000;
    yield* pruneComments(roomId, cutoff, ttl);

    const gone: string[] = [];
    let n = 0;
    let unmarked = false;
    while (n < MAX_A_ROOM) {
      const step = prunePosts(roomId, cutoff);
      if (step.n === 0) break;
      n += step.n;
      gone.push(...step.msgIds);
      unmarked ||= step.unmarked;
      yield step.n;
    }
    const room = n > 0 && store.getRoom(roomId);
    if (!room) return;
    store.logDel('retention-room', { target: roomId, n, detail: `срок комнаты ${ttl}` });
    if (unmarked) rooms.broadcastRoomSettings(room);
    tell(room, cutoff, gone);
  }

  return {
    /** Each step gives the number of posts that it deleted. */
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
