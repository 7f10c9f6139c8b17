/** Destructive requests sent to other homeservers, kept so that the receiver can ask whether they came from here. */
import { num, type StoreCore } from '../database/core.ts';
import { sweep } from '../database/sweep.ts';

interface FedPending {
  readonly path: string;
  readonly hash: string;
  readonly at: number;
}

export const fedPendingOps = (core: StoreCore) => ({
  fedPendingPut(id: string, path: string, hash: string): void {
    core._run`INSERT OR REPLACE INTO fed_pending (id, path, hash, at)
      VALUES (${id}, ${path}, ${hash}, ${core.now()})`;
  },

  fedPendingGet(id: string): FedPending | null {
    const row = core._get`SELECT path, hash, at FROM fed_pending WHERE id = ${id}`;
    return row ? { path: String(row.path), hash: String(row.hash), at: num(row.at) } : null;
  },

  pruneFedPending: (): Generator<number> => sweep(core, 'fed_pending', 'at < ?', core.now() - 48 * 3_600_000),
});
