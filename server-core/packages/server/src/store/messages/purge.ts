/** Erasing whole conversations and expired messages, and remembering what must not come back. */
import { AppError, type Row, type SQLInputValue } from '@tarvesk/platform';
import { inChunks, num, readJson, type StoreCore, textOrNull } from '../database/core.ts';
import { COPY, type HistoryEntry, MAYBE_OF_PEER, OF_PEER, toEntry } from './copies.ts';
import { member } from './envelope-fields.ts';
import { journalPurged } from './purge-journal.ts';
import { type PeerRetention, timedChats } from './timed-chats.ts';

export interface PurgeMark {
  /** Everything of the chat up to this position is gone. */
  readonly seq: number;
  readonly at: number;
}

interface PruneContext {
  /** The user's direct chats with a period, by peer. */
  readonly dm: ReadonlyMap<string, PeerRetention>;
}

const DAY_MS = 86_400_000;
const CHUNK = 500;
/** The planner is told the way: without statistics it may walk all of a user's rows for each list. */
const LISTED =
  'FROM history INDEXED BY idx_hist_msg WHERE msgId IN (SELECT value FROM json_each(?)) AND userId = ?';

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

export function purgeOps(core: StoreCore) {
  const nextOwner = (after: string): string | null =>
    textOrNull(
      core._p('SELECT userId FROM history WHERE userId > ? ORDER BY userId LIMIT 1').get(after)?.userId,
    );

  /** Waiting edits, deletions and receipts of purged messages would only bring up what is gone. */
  function forgetEvents(userId: string, purged: ReadonlySet<string>): void {
    const remove = core._p('DELETE FROM queues WHERE id = ?');
    const events = core
      ._p(
        `SELECT id, ${member('rec', 'msgId')} AS msgId FROM queues WHERE kind IN ('edit', 'deletion') AND userId = ?`,
      )
      .all(userId);
    for (const { id, msgId } of events) if (purged.has(String(msgId))) remove.run(num(id));

    const receipts = core._p("SELECT id, rec FROM queues WHERE kind = 'receipt' AND userId = ?").all(userId);
    for (const row of receipts) {
      const receipt = readJson<{ msgIds?: unknown }>(row.rec, {});
      if (!Array.isArray(receipt.msgIds)) continue;
      const left = receipt.msgIds.filter((id) => !purged.has(id));
      if (left.length === receipt.msgIds.length) continue;
      if (!left.length) remove.run(num(row.id));
      else
        core
          ._p('UPDATE queues SET rec = ? WHERE id = ?')
          .run(JSON.stringify({ ...receipt, msgIds: left }), num(row.id));
    }
  }

  return {
    /**
     * Purges one user's chat with a peer, and the messages listed by id or position. `strict` is for a purge that
     * the peer asked for: it reaches nothing but that very chat.
     */
    deleteConversation(
      userId: string,
      peer: string | null,
      msgIds: readonly unknown[] | null,
      seqs: readonly unknown[] | null = null,
      { strict = false }: { strict?: boolean } = {},
    ): { removed: number; msgIds: string[] } {
      // The user's own copies of every chat name the user as their sender.
      if (peer === userId) throw new AppError('Избранное нельзя стереть этим запросом', { status: 400 });
      const purged = new Set<string>();
      let removed = 0;
      const erase = (sql: string, ...values: SQLInputValue[]): void => {
        for (const row of core._p(`DELETE ${sql} RETURNING msgId`).all(...values) as Row[]) {
          removed++;
          if (isText(row.msgId)) purged.add(row.msgId);
        }
      };

      return core._tx(() => {
        if (peer) erase(`FROM history WHERE ${OF_PEER}`, userId, peer, peer);
        for (const ids of inChunks((msgIds ?? []).filter(isText), CHUNK)) {
          const list = JSON.stringify(ids);
          if (strict) {
            erase(`${LISTED} AND ${MAYBE_OF_PEER}`, list, userId, userId, peer, peer, userId);
            const held = core._p(`SELECT msgId ${LISTED}`).all(list, userId);
            const elsewhere = new Set(held.map((row) => row.msgId));
            for (const id of ids) if (!elsewhere.has(id)) purged.add(id);
          } else {
            erase(LISTED, list, userId);
            for (const id of ids) purged.add(id);
          }
        }
        const positions = strict ? [] : (seqs ?? []).map((seq) => Math.floor(Number(seq)));
        for (const list of inChunks(
          positions.filter((seq) => seq > 0 && Number.isSafeInteger(seq)),
          CHUNK,
        )) {
          erase(
            'FROM history WHERE seq IN (SELECT value FROM json_each(?)) AND userId = ? AND roomId IS NULL',
            JSON.stringify(list),
            userId,
          );
        }
        if (purged.size) {
          journalPurged(core, userId, purged);
          forgetEvents(userId, purged);
        }
        if (removed) core.keepSeq();
        return { removed, msgIds: [...purged] };
      });
    },

    /**
     * Removes the copies that have outlived the seconds which `effectiveSecondsFor` gives them; anything not finite
     * keeps a copy. Each part is one transaction with its journal, so an interruption leaves nothing half done.
     */
    pruneHistory(
      effectiveSecondsFor: (entry: HistoryEntry, userId: string, context: PruneContext) => number,
      needScan: ((userId: string, context: PruneContext) => boolean) | null = null,
    ): number {
      const now = core.now();
      let removed = 0;
      for (let userId = nextOwner(''); userId !== null; userId = nextOwner(userId)) {
        const owner = userId;
        const context = { dm: timedChats(core, owner) };
        if (needScan && !needScan(owner, context)) continue;
        const expired = (entry: HistoryEntry): boolean => {
          const seconds = effectiveSecondsFor(entry, owner, context);
          return Number.isFinite(seconds) && entry.at < now - seconds * 1000;
        };
        for (let after = 0; ; ) {
          const page = core
            ._p(`SELECT ${COPY} FROM history WHERE userId = ? AND seq > ? ORDER BY seq LIMIT ${CHUNK}`)
            .all(owner, after)
            .map(toEntry);
          const last = page.at(-1);
          if (!last) break;
          after = last.seq;
          const gone = page.filter(expired);
          if (!gone.length) continue;
          core._tx(() => {
            for (const { seq } of gone) core._p('DELETE FROM history WHERE seq = ?').run(seq);
            journalPurged(
              core,
              owner,
              gone.filter((entry) => !entry.roomId).map((entry) => entry.msgId),
            );
            core.keepSeq();
          });
          removed += gone.length;
        }
      }
      return removed;
    },

    markPurged: (userId: string, msgIds: readonly unknown[]): void => journalPurged(core, userId, msgIds),

    isPurged: (userId: string | null | undefined, msgId: string | null | undefined): boolean =>
      !!userId &&
      !!msgId &&
      !!core._p('SELECT 1 FROM purged WHERE userId = ? AND msgId = ?').get(userId, msgId),

    purgedOf(userId: string, msgIds: readonly string[]): string[] {
      const find = core._p('SELECT 1 FROM purged WHERE userId = ? AND msgId = ?');
      return msgIds.filter((msgId) => isText(msgId) && find.get(userId, msgId));
    },

    prunePurged: (maxAgeMs = 30 * DAY_MS): number =>
      Number(core._p('DELETE FROM purged WHERE at < ?').run(core.now() - maxAgeMs).changes),

    setPurgeMark(userId: string, peer: string | null | undefined, seq: number, at = core.now()): void {
      if (!userId || !peer) return;
      core
        ._p(
          `INSERT INTO purge_marks (userId, peer, seq, at) VALUES (?, ?, ?, ?)
           ON CONFLICT (userId, peer) DO UPDATE SET seq = max(seq, excluded.seq), at = max(at, excluded.at)`,
        )
        .run(userId, peer, seq, at);
    },

    purgeMarks: (userId: string): (PurgeMark & { readonly peer: string })[] =>
      core
        ._p('SELECT peer, seq, at FROM purge_marks WHERE userId = ?')
        .all(userId)
        .map((row) => ({ peer: String(row.peer), seq: num(row.seq), at: num(row.at) })),

    purgeMark(userId: string, peer: string): PurgeMark | null {
      const row = core._p('SELECT seq, at FROM purge_marks WHERE userId = ? AND peer = ?').get(userId, peer);
      return row ? { seq: num(row.seq), at: num(row.at) } : null;
    },
  };
}
