/** Erasing whole conversations and expired messages, and remembering what must not come back. */
import { num, type StoreCore, textOrNull } from '../database/core.ts';
import { purgeConversation } from './conversation-purge.ts';
import { COPY, type HistoryEntry, toEntry } from './copies.ts';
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
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

export function purgeOps(core: StoreCore) {
  const nextOwner = (after: string): string | null =>
    textOrNull(
      core._p('SELECT userId FROM history WHERE userId > ? ORDER BY userId LIMIT 1').get(after)?.userId,
    );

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
      return purgeConversation(core, userId, { peer, msgIds: msgIds ?? [], seqs: seqs ?? [], strict });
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
