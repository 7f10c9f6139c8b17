/** Reactions to the posts of a room, with emojis or with money of the app. */
import { joinedAfreshByName, type Owner } from '@tarvesk/basics';
import type { Row } from '@tarvesk/platform';
import { turnOfRoomReading } from '@tarvesk/service/shared-loop';
import { num, readJson, type StoreCore } from '../database/core.ts';
import { readWithin } from '../database/limits.ts';
import { sql } from '../database/sql.ts';

/**
 * The reactions to one post. They are maps, since users choose the keys: in an object "1" would come first, and
 * "__proto__" would vanish.
 */
interface ReactionRecord {
  /** The users of each emoji. Both stand in the order in which they came. */
  emojis: Map<string, string[]>;
  paid: Map<string, number>;
  /** Ids of the last payments: a client that lost the answer sends a payment again. */
  payments: string[];
}

/** The most bytes of reactions that are read for one room. Each record counts for `ROW_COST` beside its text. */
const ROOM_BYTES = 16 * 1024 * 1024;
const ROW_COST = 200;
/** The most bytes that are read before others are served. */
const STEP_BYTES = 256 * 1024;
/** How many payments are remembered for a post. A client repeats one within seconds. */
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

/** Records from the JSON file of an older release have objects where others have lists of pairs. */
const toMap = <V>(pairs: Pairs<V> | undefined): Map<string, V> =>
  new Map(Array.isArray(pairs) ? pairs : Object.entries(pairs ?? {}));

function readReactions(data: unknown): ReactionRecord {
  const { emojis, paid } = readJson<StoredReactions>(typeof data === 'string' ? data : null, {});
  return { emojis: toMap(emojis), paid: toMap(paid?.byUser), payments: paid?.ids ?? [] };
}

const sum = (values: Iterable<number>): number => [...values].reduce((total, value) => total + value, 0);

/** Counts a post's reactions. One loop, since a large room has tens of thousands of them. */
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

/** The reactions in one room, read once for all users who wait for them. */
interface Reading {
  readonly summaries: ReadonlyMap<string, ReactionSummary>;
  /** For each waiting user the posts to which this user has reacted. */
  readonly own: ReadonlyMap<string, Map<string, ReactionSummary>>;
  /** The last row when the reading began. Reactions that have changed since then stand in higher rows. */
  readonly top: number;
}

export const reactionOps = (core: StoreCore) => {
  const readTogether = joinedAfreshByName<Reading>();
  /** Users who wait for the next reading, by room. */
  const waiting = new Map<string, Set<string>>();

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

  const costOf = ({ data }: Row): number => ROW_COST + String(data).length;
  const rowsBetween = (roomId: string, above: number, below: number): Row[] =>
    readWithin(
      core,
      sql`SELECT rowid, msgId, data FROM channel_reactions
        WHERE roomId = ${roomId} AND rowid > ${above} AND rowid < ${below} ORDER BY rowid DESC`,
      STEP_BYTES,
      costOf,
      (row) => row,
    );

  async function readRoom(roomId: string, payer: Owner): Promise<Reading> {
    const own = new Map(
      [...(waiting.get(roomId) ?? [])].map((userId) => [userId, new Map<string, ReactionSummary>()]),
    );
    waiting.delete(roomId);
    const summaries = new Map<string, ReactionSummary>();
    const top = core._number`SELECT max(rowid) FROM channel_reactions`;
    let bytes = 0;
    for (let place = top + 1; place > 0 && bytes < ROOM_BYTES; ) {
      await turnOfRoomReading(payer);
      const rows = rowsBetween(roomId, 0, place);
      for (const row of rows) {
        const [msgId, record] = [String(row.msgId), readReactions(row.data)];
        const summary = summarize(record);
        bytes += costOf(row);
        summaries.set(msgId, summary);
        const ownOf = (user: string): ReactionSummary | undefined => {
          const theirs = own.get(user);
          const known = theirs && (theirs.get(msgId) ?? { ...summary, mine: [] });
          if (known) theirs.set(msgId, known);
          return known;
        };
        // One loop over all reactions, since thousands of users may wait.
        for (const [emoji, users] of record.emojis) for (const user of users) ownOf(user)?.mine.push(emoji);
        for (const [user, myPaid] of record.paid) Object.assign(ownOf(user) ?? {}, { myPaid });
      }
      place = num(rows.at(-1)?.rowid);
    }
    return { summaries, own, top };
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

    /**
     * The reactions in a room, beginning with the latest changes, up to a limit. Hundreds of users who open the room at
     * once share one reading, which counts as work for `payer`.
     */
    async reactionsForRoom(
      roomId: string,
      userId: string,
      { payer, turn }: { payer: Owner; turn: () => Promise<void> },
    ): Promise<Record<string, ReactionSummary>> {
      waiting.set(roomId, (waiting.get(roomId) ?? new Set()).add(userId));
      const { summaries, own, top } = await readTogether(roomId, () => readRoom(roomId, payer));
      await turn();
      const found = new Map([...summaries, ...(own.get(userId) ?? [])]);
      // Reactions that changed during the reading stand in higher rows.
      for (const { msgId, data } of rowsBetween(roomId, top, Number.MAX_SAFE_INTEGER))
        found.set(String(msgId), summarize(readReactions(data), userId));
      return Object.fromEntries(found);
    },
  };
};
