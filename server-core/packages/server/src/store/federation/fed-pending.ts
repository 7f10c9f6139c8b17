/**
 * Requests to other homeservers that delete something. The other homeserver asks here whether a request is genuine
 * before it obeys.
 */
import { reading } from '../database/columns.ts';
import { num, type StoreCore } from '../database/core.ts';
import { sweep } from '../database/sweep.ts';

const toPending = reading({ path: String, hash: String, at: num });

export const fedPendingOps = (core: StoreCore) => ({
  fedPendingPut(id: string, path: string, hash: string): void {
    core._run`INSERT OR REPLACE INTO fed_pending (id, path, hash, at)
      VALUES (${id}, ${path}, ${hash}, ${core.now()})`;
  },

  fedPendingGet(id: string) {
    const row = core._get`SELECT ${toPending.names} FROM fed_pending WHERE id = ${id}`;
    return row ? toPending(row) : null;
  },

  pruneFedPending: (): Generator<number> => sweep(core, 'fed_pending', 'at < ?', core.now() - 48 * 3_600_000),
});
