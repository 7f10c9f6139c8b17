/** Reads the history of one chat in pages: for scrolling back, and for jumping to a message. */
import type { Row } from '@tarvesk/platform';
import { turnOf } from '@tarvesk/service/shared-loop';
import type { Envelope } from '@tarvesk/wire';
import { num, readJson, type StoreCore, safePosition } from '../database/core.ts';
import { pageSize } from '../database/limits.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { forDevice, type HistoryEntry, maybeOfPeer, toEntry } from './copies.ts';
import { SENDER } from './envelope-fields.ts';
import { stretches } from './stretches.ts';

interface PageRequest {
  peer?: string | null;
  /** The room to read. When it is given, `peer` doesn't count. */
  roomId?: string | null;
  before?: number;
  after?: number;
  /** The message around which the page lies: its history number or its id. */
  around?: string | number | null;
  limit?: number;
  limitBefore?: number;
  limitAfter?: number;
  deviceId?: string | null;
}

export interface HistoryPage {
  messages: HistoryEntry[];
  /** True when there are no older messages. */
  oldest: boolean;
  /** True when there are no newer messages. */
  newest: boolean;
  /** For a page around a message: whether that message is on the page, and its number. */
  found?: boolean;
  seq?: number;
}

interface DmPeer {
  readonly peer: string;
  readonly lastAt: number;
  readonly count: number;
}

interface Chat {
  readonly userId: string;
  readonly deviceId: string | null | undefined;
  /**
   * The queries that together give the chat's messages. Copies for own devices from older clients name no chat: each
   * page has them, and the client picks those of its chat.
   */
  readonly parts: readonly Sql[];
}

function chatRows(
  userId: string,
  deviceId: string | null | undefined,
  roomId?: string | null,
  peer?: string | null,
): Chat {
  const parts = roomId
    ? [sql`userId = ${userId} AND roomId = ${roomId}`, maybeOfPeer(userId, roomId)]
    : [peer ? maybeOfPeer(userId, peer) : sql`userId = ${userId}`];
  return { userId, deviceId, parts };
}

const POSITION = 'seq, at, roomId, msgId, toDevice';

/** A message id may look like a history number. Ids have this form, and numbers are shorter. */
const MESSAGE_ID = /^[0-9a-f]{16}$/i;

export function historyPageOps(core: StoreCore) {
  /** The envelope is read only when it is used: a page may have hundreds of them, with many MiB each. */
  const toLazyEntry = (row: Row): HistoryEntry => ({
    ...toEntry(row),
    get envelope() {
      const stored = core._get`SELECT envelope FROM history WHERE seq = ${num(row.seq)}`;
      return readJson<Envelope | null>(stored?.envelope, null);
    },
  });

  /** The chat's rows between two numbers, newest first for '<'. SQLite merges the chat's queries by their indexes. */
  function rowsBetween(
    { deviceId, parts }: Chat,
    [low, high]: readonly [number, number],
    side: '<' | '>',
    limit: number,
  ): HistoryEntry[] {
    const there = sql`${forDevice(deviceId)} AND seq BETWEEN ${low} AND ${high}`;
    const found = parts
      .map((where) => sql`SELECT ${raw(POSITION)} FROM history WHERE ${where} ${there}`)
      .reduce((one, other) => sql`${one} UNION ALL ${other}`);
    const order = raw(side === '<' ? 'DESC' : 'ASC');
    return core._all`${found} ORDER BY seq ${order} LIMIT ${limit} + 0`.map(toLazyEntry);
  }

  /** The rows of a chat before or after a number, the nearest first. */
  async function rows(
    chat: Chat,
    side: '<' | '>',
    position: number,
    limit = Number.MAX_SAFE_INTEGER,
  ): Promise<HistoryEntry[]> {
    const found: HistoryEntry[] = [];
    for (const stretch of stretches(core, chat.userId, side, position)) {
      for (const row of rowsBetween(chat, stretch, side, limit - found.length)) found.push(row);
      if (found.length >= limit) break;
      await turnOf([chat.userId]);
    }
    return found;
  }

  function pointOf(userId: string, around: string | number): number {
    const position = MESSAGE_ID.test(String(around)) ? Number.NaN : Number(around);
    if (Number.isFinite(position) && position > 0) return safePosition(position);
    return core._number`SELECT min(seq) FROM history INDEXED BY idx_hist_msg
      WHERE msgId = ${String(around)} AND userId = ${userId}`;
  }

  async function pageAround(chat: Chat, point: number, request: PageRequest): Promise<HistoryPage> {
    const before = pageSize(request.limitBefore, 20, 200);
    const after = pageSize(request.limitAfter, 20, 200);
    const older = (await rows(chat, '<', point, before)).reverse();
    const here = rowsBetween(chat, [point, point], '<', 1);
    const newer = await rows(chat, '>', point, after);
    return {
      messages: [...older, ...here, ...newer],
      oldest: older.length < before,
      newest: newer.length < after,
      found: here.length > 0,
      seq: point,
    };
  }

  return {
    /** Gives a page with its oldest message first, whichever way it was asked for. */
    async historyPage(userId: string, request: PageRequest): Promise<HistoryPage> {
      const { peer, roomId, before, after, around, deviceId } = request;
      const chat = chatRows(userId, deviceId, roomId, peer);
      if (around != null && around !== '') {
        const point = pointOf(userId, around);
        if (!point) return { messages: [], oldest: false, newest: false, found: false };
        return pageAround(chat, point, request);
      }
      const limit = pageSize(request.limit, 40, 200);
      if (after && after > 0) {
        const messages = await rows(chat, '>', safePosition(after), limit);
        return { messages, oldest: false, newest: messages.length < limit };
      }
      const messages = (await rows(chat, '<', safePosition(before) || core.seq + 1, limit)).reverse();
      return { messages, oldest: messages.length < limit, newest: false };
    },

    historyForRoom: (userId: string, roomId: string, since = 0): Promise<HistoryEntry[]> => {
      const parts = [sql`userId = ${userId} AND roomId = ${roomId}`];
      return rows({ userId, deviceId: null, parts }, '>', safePosition(since));
    },

    /**
     * The people who have written to the user in direct chats, the latest first. With "LIMIT -1" SQLite reads only the
     * index, and not the messages.
     */
    async dmPeers(userId: string): Promise<DmPeer[]> {
      const peers = new Map<string, DmPeer>();
      for (const [low, high] of stretches(core, userId, '<', core.seq + 1)) {
        const found = core._all`SELECT peer, count, (SELECT at FROM history WHERE seq = last) AS lastAt FROM (
            SELECT peer, max(seq) AS last, count(*) AS count FROM (
              SELECT ${raw(SENDER)} AS peer, seq FROM history INDEXED BY idx_hist_chats
              WHERE userId = ${userId} AND seq BETWEEN ${low} AND ${high} AND roomId IS NULL LIMIT -1
            ) GROUP BY peer
          ) WHERE peer <> '' AND peer <> ${userId} ORDER BY last DESC`;
        for (const row of found) {
          const peer = String(row.peer);
          const { lastAt, count } = peers.get(peer) ?? { lastAt: num(row.lastAt), count: 0 };
          peers.set(peer, { peer, lastAt, count: count + num(row.count) });
        }
        await turnOf([userId]);
      }
      return [...peers.values()].sort((a, b) => b.lastAt - a.lastAt);
    },
  };
}
