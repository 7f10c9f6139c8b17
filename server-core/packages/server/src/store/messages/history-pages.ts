/** Reading history by chat: scrolling back, jumping to a message, and listing who wrote. */
import type { Row } from '@tarvesk/platform';
import type { Envelope } from '@tarvesk/wire';
import { num, readJson, type StoreCore, safePosition } from '../database/core.ts';
import { pageSize } from '../database/limits.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { forDevice, type HistoryEntry, maybeOfPeer, toEntry } from './copies.ts';
import { SENDER } from './envelope-fields.ts';

interface PageRequest {
  peer?: string | null;
  /** Wins over `peer`. */
  roomId?: string | null;
  before?: number;
  after?: number;
  /** A position, or the id of a message. */
  around?: string | number | null;
  limit?: number;
  limitBefore?: number;
  limitAfter?: number;
  deviceId?: string | null;
}

export interface HistoryPage {
  messages: HistoryEntry[];
  /** Nothing older remains. */
  oldest: boolean;
  /** Nothing newer remains. */
  newest: boolean;
  /** Around a point: whether the message itself is on the page, and its position. */
  found?: boolean;
  seq?: number;
}

interface DmPeer {
  readonly peer: string;
  readonly lastAt: number;
  readonly count: number;
}

/** Own copies name no room, so a room's page takes them all along and the client picks. */
function chatRows(userId: string, roomId?: string | null, peer?: string | null): Sql[] {
  if (roomId) {
    return [
      sql`userId = ${userId} AND roomId = ${roomId}`,
      sql`userId = ${userId} AND roomId IS NULL AND (${raw(SENDER)}) = ${userId}`,
    ];
  }
  return [peer ? maybeOfPeer(userId, peer) : sql`userId = ${userId}`];
}

const POSITION = 'seq, at, roomId, msgId, toDevice';

/** What history takes for a message id although it could be read as a number. */
const MESSAGE_ID = /^[0-9a-f]{16}$/i;

export function historyPageOps(core: StoreCore) {
  /** A page can hold hundreds of envelopes of many MiB each, so each is read only when somebody looks at it. */
  const toLazyEntry = (row: Row): HistoryEntry => ({
    ...toEntry(row),
    get envelope() {
      const stored = core._get`SELECT envelope FROM history WHERE seq = ${num(row.seq)}`;
      return readJson<Envelope | null>(stored?.envelope, null);
    },
  });

  /** Rows of one chat on one side of a position, nearest first. The parts of a chat are merged along their indexes. */
  function rows(
    chat: readonly Sql[],
    deviceId: string | null | undefined,
    side: '<' | '>' | '=',
    position: number,
    limit: number,
  ): HistoryEntry[] {
    const there = sql`${forDevice(deviceId)} AND seq ${raw(side)} ${position}`;
    const found = chat
      .map((where) => sql`SELECT ${raw(POSITION)} FROM history WHERE ${where} ${there}`)
      .reduce((one, other) => sql`${one} UNION ALL ${other}`);
    const order = raw(side === '<' ? 'DESC' : 'ASC');
    return core._all`${found} ORDER BY seq ${order} LIMIT ${limit} + 0`.map(toLazyEntry);
  }

  const newestFirst = (before: unknown): number => safePosition(before) || core.seq + 1;

  function pointOf(userId: string, around: string | number): number {
    const position = MESSAGE_ID.test(String(around)) ? Number.NaN : Number(around);
    if (Number.isFinite(position) && position > 0) return safePosition(position);
    return core._number`SELECT min(seq) FROM history INDEXED BY idx_hist_msg
      WHERE msgId = ${String(around)} AND userId = ${userId}`;
  }

  function pageAround(chat: readonly Sql[], point: number, request: PageRequest): HistoryPage {
    const { deviceId, limitBefore = 20, limitAfter = 20 } = request;
    const before = pageSize(limitBefore, 20, 200);
    const after = pageSize(limitAfter, 20, 200);
    const older = rows(chat, deviceId, '<', point, before).reverse();
    const here = rows(chat, deviceId, '=', point, 1);
    const newer = rows(chat, deviceId, '>', point, after);
    return {
      messages: [...older, ...here, ...newer],
      oldest: older.length < before,
      newest: newer.length < after,
      found: here.length > 0,
      seq: point,
    };
  }

  return {
    /** Newest first. */
    historyBefore: (
      userId: string,
      before = 0,
      limit = 40,
      deviceId: string | null = null,
      roomId: string | null = null,
    ): HistoryEntry[] =>
      rows(chatRows(userId, roomId), deviceId, '<', newestFirst(before), pageSize(limit, 40, 200)),

    /** Oldest first, from whichever side the page was asked. */
    historyPage(userId: string, request: PageRequest = {}): HistoryPage {
      const { peer, roomId, before, after, around, deviceId } = request;
      const chat = chatRows(userId, roomId, peer);
      if (around != null && around !== '') {
        const point = pointOf(userId, around);
        if (!point) return { messages: [], oldest: false, newest: false, found: false };
        return pageAround(chat, point, request);
      }
      const limit = pageSize(request.limit, 40, 200);
      if (after && after > 0) {
        const messages = rows(chat, deviceId, '>', safePosition(after), limit);
        return { messages, oldest: false, newest: messages.length < limit };
      }
      const messages = rows(chat, deviceId, '<', newestFirst(before), limit).reverse();
      return { messages, oldest: messages.length < limit, newest: false };
    },

    historyForRoom: (
      userId: string,
      roomId: string,
      since = 0,
      deviceId: string | null = null,
    ): HistoryEntry[] =>
      rows([sql`userId = ${userId} AND roomId = ${roomId}`], deviceId, '>', safePosition(since), -1),

    /** Who wrote to the user in direct chats, latest first. "LIMIT -1" keeps the inner read within the index. */
    dmPeers: (userId: string): DmPeer[] =>
      core._all`SELECT peer, at AS lastAt, count FROM (
          SELECT peer, max(seq) AS last, count(*) AS count FROM (
            SELECT ${raw(SENDER)} AS peer, seq FROM history WHERE userId = ${userId} AND roomId IS NULL LIMIT -1
          ) WHERE peer <> '' AND peer <> ${userId} GROUP BY peer
        ) JOIN history ON seq = last ORDER BY lastAt DESC`.map((row: Row) => ({
        peer: String(row.peer),
        lastAt: num(row.lastAt),
        count: num(row.count),
      })),
  };
}
