/** A log for administrators: who has deleted how much. It has numbers and ids, and no content. */
import { reading } from '../database/columns.ts';
import { num, type StoreCore, safePosition, textOrNull } from '../database/core.ts';
import { pageSize } from '../database/limits.ts';

const toEntry = reading({
  id: num,
  at: num,
  /** The user who has deleted something. Null when the homeserver did it by itself. */
  userId: textOrNull,
  kind: String,
  target: textOrNull,
  n: num,
  detail: textOrNull,
});

interface Deletion {
  userId?: string | null;
  target?: string | null;
  n?: number;
  detail?: string | null;
}

const KEPT = 50_000;

export const deletionLogOps = (core: StoreCore, random: () => number = Math.random) => ({
  /** Never fails, so that a fault in the log stops no deletion. */
  logDel(kind: string, { userId = null, target = null, n = 1, detail = null }: Deletion = {}): void {
    try {
      core._run`INSERT INTO del_log (at, userId, kind, target, n, detail)
        VALUES (${core.now()}, ${userId}, ${kind}, ${target}, ${safePosition(n)},
        ${detail === null ? null : String(detail).slice(0, 2000)})`;
      if (random() >= 0.02) return;
      core._run`DELETE FROM del_log WHERE id <= (SELECT id FROM del_log ORDER BY id DESC LIMIT 1 OFFSET ${KEPT})`;
    } catch {
      // When the disk is full or the database closed, the deletion itself reports it.
    }
  },

  delLog: (limit = 200, { before = 0 }: { before?: number } = {}) =>
    core._all`SELECT ${toEntry.names} FROM del_log
      WHERE id < ${safePosition(before) || Number.MAX_SAFE_INTEGER} ORDER BY id DESC
      LIMIT ${pageSize(limit, 200, 2000)} + 0`.map(toEntry),
});
