/** Deletes copies that are older than the period of their chat or room, some at each step. */
import { LONGEST_OFF_MS, ownCopyOfPost } from '@tarvesk/wire';
import { num, type StoreCore, text, textOrNull } from '../database/core.ts';
import { raw } from '../database/sql.ts';
import { IS_KEY_REQUEST, IS_KEY_SHARE } from './copies.ts';
import { allRetentions } from './dm-retention.ts';
import { CHAT_PEER, SENDER } from './envelope-fields.ts';
import { journalPurged } from './purge-journal.ts';

export interface RoomPeriod {
  readonly seconds: number;
  /** The ids of messages that are never deleted by age. */
  readonly keep: ReadonlySet<string>;
}

interface Copy {
  readonly seq: number;
  readonly at: number;
  readonly msgId: string | null;
  /** The other side of a direct chat. */
  readonly peer?: string;
}

const ROWS_A_STEP = 500;
/** A step deletes few copies, since all requests wait for it, and each deletion changes pages all over the indexes. */
const DELETIONS_A_STEP = 50;
const ROOMS_A_STEP = 100;

/**
 * Each operation gives the number of copies that a step deleted. It reads the periods again for each step, so that a
 * user who switches auto-delete off keeps what is still there.
 */
export function historyPruningOps(core: StoreCore) {
  /**
   * Deletes copies and notes their ids in one transaction. A message that was deleted without a note could come back
   * when its sender tries again.
   */
  function remove(copies: readonly Copy[], journalFor?: string): number {
    if (copies.length === 0) return 0;
    core._tx(() => {
      for (const { seq } of copies) core._run`DELETE FROM history WHERE seq = ${seq}`;
      if (journalFor !== undefined)
        for (const { msgId, peer } of copies) journalPurged(core, journalFor, [msgId], peer ?? null);
      core.keepSeq();
    });
    return copies.length;
  }

  const copyAt = (seq: number): Copy & { isKey: boolean } => {
    const row = core._get`SELECT at, msgId, ${raw(IS_KEY_SHARE)} AS isKey FROM history WHERE seq = ${seq}`;
    return { seq, at: num(row?.at), msgId: textOrNull(row?.msgId), isKey: row?.isKey === 1 };
  };

  function* pruneChatsOf(userId: string, secondsOf: (ttl: string) => number): Generator<number> {
    let [shortestMs, read] = [Infinity, 0];
    for (const { ttl } of allRetentions(core, userId)) {
      shortestMs = Math.min(shortestMs, secondsOf(ttl) * 1000);
      if (++read % ROWS_A_STEP === 0) yield 0;
    }
    if (shortestMs === Infinity) return;
    /** Chats without a period, and those of which a message was reached that is young enough to stay. */
    const done = new Set<string>();
    for (let after = 0; ; ) {
      const now = core.now();
      // Only the index is read, since most rows are of rooms, or of chats without a period.
      const rows = core._all`SELECT seq, roomId IS NOT NULL AS inRoom, (${raw(SENDER)}) AS sender,
          (${raw(CHAT_PEER)}) AS peer
        FROM history INDEXED BY idx_hist_chats WHERE userId = ${userId} AND seq > ${after}
        ORDER BY seq LIMIT ${ROWS_A_STEP} + 0`;
      if (rows.length === 0) return;

      const expired: Copy[] = [];
      for (const { seq, inRoom, sender, peer: chat } of rows) {
        if (expired.length === DELETIONS_A_STEP) break;
        after = num(seq);
        const peer = String((sender && sender !== userId ? sender : chat) ?? '');
        if (inRoom || done.has(peer)) continue;
        const period = core._get`SELECT ttl FROM dm_retention WHERE userId = ${userId} AND peer = ${peer}`;
        const cutoff = now - secondsOf(text(period?.ttl)) * 1000;
        if (cutoff === -Infinity) {
          done.add(peer);
          continue;
        }
        const copy = copyAt(after);
        // Keys of the peer stay, since they also open later messages.
        if (copy.isKey) continue;
        if (copy.at < cutoff) expired.push({ ...copy, peer });
        // If the message's time lies in the future, it is wrong, and later messages may still be due.
        else if (copy.at <= now) done.add(peer);
      }
      const { at: reached } = copyAt(after);
      yield remove(expired, userId);
      if (reached >= now - shortestMs && reached <= now) return;
    }
  }

  /** Whether the user's oldest copy of a room may be due. Most are not, and a large room's record is long to read. */
  function isDue(userId: string, roomId: string, seconds: number | undefined): boolean {
    if (seconds === undefined) return false;
    const at = core._number`SELECT at FROM history INDEXED BY idx_hist_room
      WHERE userId = ${userId} AND roomId = ${roomId} ORDER BY seq LIMIT 1`;
    return at < core.now() - seconds * 1000 || at > core.now();
  }

  function* pruneRoomOf(
    userId: string,
    roomId: string,
    periodOf: (roomId: string) => RoomPeriod,
  ): Generator<number> {
    const rows = core._p(`SELECT seq, at, msgId FROM history INDEXED BY idx_hist_room
      WHERE userId = ? AND roomId = ? AND seq > ? ORDER BY seq LIMIT ${ROWS_A_STEP}`);
    for (let after = 0; ; ) {
      const now = core.now();
      const period = periodOf(roomId);
      const cutoff = now - period.seconds * 1000;
      const kept = new Set([...period.keep].flatMap((id) => [id, ownCopyOfPost(id)]));
      const expired: Copy[] = [];
      let more = false;
      for (const row of rows.iterate(userId, roomId, after)) {
        const copy = { seq: num(row.seq), at: num(row.at), msgId: textOrNull(row.msgId) };
        more = copy.at < cutoff || copy.at > now;
        if (!more || expired.length === DELETIONS_A_STEP) break;
        after = copy.seq;
        if (copy.at < cutoff && !(copy.msgId && kept.has(copy.msgId))) expired.push(copy);
      }
      yield remove(expired);
      if (!more) return;
    }
  }

  /** Whether the copy is a request for a key, a key that its device has received, or one for a device that is gone. */
  const isSpentKey = (seq: number): boolean =>
    core._has`SELECT 1 FROM history WHERE seq = ${seq} AND (${raw(IS_KEY_REQUEST)} OR (${raw(IS_KEY_SHARE)} AND (
      seq <= (SELECT pos FROM cursors WHERE userId = history.userId AND deviceId = history.toDevice AND kind = 'ack')
      OR toDevice IS NOT NULL AND NOT EXISTS (
        SELECT 1 FROM devices WHERE userId = history.userId AND deviceId = history.toDevice AND revoked = 0))))`;

  return {
    /** Deletes copies with keys that nobody needs any more. Each run goes on where the last one ended. */
    *pruneKeys(): Generator<number> {
      for (;;) {
        const now = core.now();
        let reached = Number(core._meta('keys-pruned'));
        const rows = core._all`SELECT seq, at, msgId FROM history WHERE seq > ${reached}
          ORDER BY seq LIMIT ${ROWS_A_STEP} + 0`;
        const spent: Copy[] = [];
        for (const { seq, at, msgId } of rows) {
          const isRecent = num(at) > now - LONGEST_OFF_MS && num(at) <= now;
          if (isRecent || spent.length === DELETIONS_A_STEP) break;
          reached = num(seq);
          // The ids of all envelopes with keys begin with `ek`, so the others need not be read.
          const mayBeKey = textOrNull(msgId)?.startsWith('ek');
          if (mayBeKey && isSpentKey(reached)) spent.push({ seq: reached, at: num(at), msgId: null });
        }
        if (rows.length === 0 || reached < num(rows[0]?.seq)) return;
        core._meta('keys-pruned', String(reached));
        yield remove(spent);
      }
    },

    /**
     * Deletes messages of direct chats. `secondsOf` turns the name of a period into seconds; where it is infinite,
     * nothing is deleted.
     */
    *pruneChats(secondsOf: (ttl: string) => number): Generator<number> {
      for (let userId = ''; ; ) {
        const row = core._get`SELECT userId FROM dm_retention WHERE userId > ${userId} AND ttl <> ''
          ORDER BY userId LIMIT 1`;
        if (!row) return;
        userId = String(row.userId);
        yield* pruneChatsOf(userId, (ttl) => (ttl ? secondsOf(ttl) : Infinity));
      }
    },

    /**
     * Deletes messages of the given rooms from the histories of all users. `rooms` has the period of each room in
     * seconds.
     */
    *pruneRoomCopies(
      rooms: ReadonlyMap<string, number>,
      periodOf: (roomId: string) => RoomPeriod,
    ): Generator<number> {
      for (let [userId, roomId, seen] = ['', '', 0]; rooms.size > 0; ) {
        const row = core._get`SELECT userId, roomId FROM history INDEXED BY idx_hist_room
          WHERE roomId IS NOT NULL AND (userId, roomId) > (${userId}, ${roomId}) ORDER BY userId, roomId LIMIT 1`;
        if (!row) return;
        userId = String(row.userId);
        roomId = String(row.roomId);
        if (isDue(userId, roomId, rooms.get(roomId))) yield* pruneRoomOf(userId, roomId, periodOf);
        else if (++seen % ROOMS_A_STEP === 0) yield 0;
      }
    },
  };
}
