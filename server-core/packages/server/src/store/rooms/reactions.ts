/** The reactions on a room's posts, with emojis and with amounts of the in-app currency. */
import { turnOf } from '@tarvesk/service/shared-loop';
import { num, readJson, type StoreCore } from '../database/core.ts';
import { readWithin } from '../database/limits.ts';
import { sql } from '../database/sql.ts';

/** Maps, since users choose the keys: "1" would jump to an object's front, "__proto__" would vanish. */
interface ReactionRecord {
  /** The users of each emoji; both stand in the order in which they came. */
  emojis: Map<string, string[]>;
  /** What each user has paid. */
  paid: Map<string, number>;
  /** The last payments by their ids: a client repeats one whose answer it lost. */
  payments: string[];
}

/** Of records that are read for one room at once; each also costs its place in the answer. */
const ROOM_BYTES = 16 * 1024 * 1024;
const ROW_COST = 200;
/** Read before others have their turn. */
const STEP_BYTES = 256 * 1024;
/** Repeats follow within seconds. */
const PAYMENTS = 50;

type Pairs<V> = [string, V][] | Record<string, V>;

interface StoredReactions {
  emojis?: Pairs<string[]>;
  paid?: { total?: number; byUser?: Pairs<number>; ids?: string[] };
}

export interface ReactionSummary {
  counts: Record<string, number>;
  total: number;
  mine: string[];
  paid: number;
  myPaid: number;
  paidCount: number;
}

/** Records of an imported store file hold objects. */
const toMap = <V>(pairs: Pairs<V> | undefined): Map<string, V> =>
  new Map(Array.isArray(pairs) ? pairs : Object.entries(pairs ?? {}));

function readReactions(data: unknown): ReactionRecord {
  const { emojis, paid } = readJson<StoredReactions>(typeof data === 'string' ? data : null, {});
  return { emojis: toMap(emojis), paid: toMap(paid?.byUser), payments: paid?.ids ?? [] };
}

const sum = (values: Iterable<number>): number => [...values].reduce((total, value) => total + value, 0);

/** In one pass: opening a large room asks for tens of thousands. */
function summarize({ emojis, paid }: ReactionRecord, userId?: string | null): ReactionSummary {
  const counts: [emoji: string, users: number][] = [];
  const mine: string[] = [];
  let total = 0;
  for (const [emoji, users] of emojis) {
    if (users.length === 0) continue;
    counts.push([emoji, users.length]);
    total += users.length;
    if (userId && users.includes(userId)) mine.push(emoji);
  }
  return {
    counts: Object.fromEntries(counts),
    total,
    mine,
    paid: paid.size > 0 ? sum(paid.values()) : 0,
    myPaid: (userId && paid.get(userId)) || 0,
    paidCount: paid.size,
  };
}

export const reactionOps = (core: StoreCore) => {
  const read = (roomId: string, msgId: string): ReactionRecord =>
    readReactions(
      core._get`SELECT data FROM channel_reactions WHERE roomId = ${roomId} AND msgId = ${String(msgId)}`
        ?.data,
    );

  function write(roomId: string, msgId: string, { emojis, paid, payments }: ReactionRecord): void {
    const record: StoredReactions = {
      emojis: [...emojis],
      paid: { total: sum(paid.values()), byUser: [...paid], ...(payments.length > 0 && { ids: payments }) },
    };
    core._run`REPLACE INTO channel_reactions (roomId, msgId, data)
      VALUES (${roomId}, ${String(msgId)}, ${JSON.stringify(record)})`;
  }

  return {
    toggleReaction(roomId: string, msgId: string, emoji: string, userId: string): ReactionSummary {
      const record = read(roomId, msgId);
      const users = record.emojis.get(emoji) ?? [];
      const others = users.filter((user) => user !== userId);
      if (others.length === users.length) record.emojis.set(emoji, [...users, userId]);
      else if (others.length) record.emojis.set(emoji, others);
      else record.emojis.delete(emoji);
      write(roomId, msgId, record);
      return summarize(record, userId);
    },

    addPaidReaction(
      roomId: string,
      msgId: string,
      userId: string,
      amount: number,
      id?: string,
    ): ReactionSummary {
      const record = read(roomId, msgId);
      const payment = id && `${userId} ${id}`;
      if (payment && record.payments.includes(payment)) return summarize(record, userId);
      if (payment) record.payments = [...record.payments, payment].slice(-PAYMENTS);
      record.paid.set(userId, (record.paid.get(userId) ?? 0) + amount);
      write(roomId, msgId, record);
      return summarize(record, userId);
    },

    reactionSummary: (roomId: string, msgId: string, userId?: string | null): ReactionSummary =>
      summarize(read(roomId, msgId), userId),

    /** Those that changed last, where a room has more than one answer can carry. */
    async reactionsForRoom(roomId: string, userId?: string | null): Promise<Record<string, ReactionSummary>> {
      const found = new Map<string, ReactionSummary>();
      let bytes = 0;
      /** Gives the last place that it came to. */
      function read(above: number, below: number): number {
        const rows = readWithin(
          core,
          sql`SELECT rowid, msgId, data FROM channel_reactions
            WHERE roomId = ${roomId} AND rowid > ${above} AND rowid < ${below} ORDER BY rowid DESC`,
          STEP_BYTES,
          ({ data }) => ROW_COST + String(data).length,
          (row) => row,
        );
        for (const { msgId, data } of rows) {
          bytes += ROW_COST + String(data).length;
          found.set(String(msgId), summarize(readReactions(data), userId));
        }
        return num(rows.at(-1)?.rowid);
      }
      const top = core._number`SELECT max(rowid) FROM channel_reactions`;
      for (let place = top + 1; place > 0 && bytes < ROOM_BYTES; place = read(0, place)) {
        await turnOf([userId ?? roomId]);
      }
      // Whoever has reacted meanwhile has moved his post up.
      read(top, Number.MAX_SAFE_INTEGER);
      return Object.fromEntries(found);
    },
  };
};
