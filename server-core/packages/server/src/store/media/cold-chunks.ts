/** Chunks on the drive fleet that the cold tier must not lose sight of, on lists, in the order in which they came. */
import type { StoreCore } from '../database/core.ts';

/**
 * To be deleted; to be deleted once no backup names them; on their way to the fleet, where after a crash nobody else knows
 * them; and what each of the administrator's own drives must hold.
 */
export type ChunkList = 'delete' | 'held' | 'trying' | `pins:${string}`;

export const coldChunkOps = (core: StoreCore) => ({
  listChunks(list: ChunkList, ids: Iterable<string>, at = core.now()): void {
    core._tx(() => {
      for (const id of ids)
        core._run`INSERT OR IGNORE INTO cold_chunks (list, id, at) VALUES (${list}, ${id}, ${at})`;
    });
  },

  unlistChunks(list: ChunkList, ids: Iterable<string>): void {
    core._tx(() => {
      for (const id of ids) core._run`DELETE FROM cold_chunks WHERE list = ${list} AND id = ${id}`;
    });
  },

  /** Those that came before a time, the first of them. */
  listedChunks: (list: ChunkList, { before = Number.MAX_SAFE_INTEGER, limit = -1 } = {}): string[] =>
    core._texts`SELECT id FROM cold_chunks WHERE list = ${list} AND at < ${before} ORDER BY at, place
      LIMIT ${limit}`,

  countChunks: (list: ChunkList): number =>
    core._number`SELECT count(*) FROM cold_chunks WHERE list = ${list}`,

  /** Of more than `max`, the oldest go. */
  trimChunks(list: ChunkList, max: number): void {
    core._run`DELETE FROM cold_chunks WHERE place IN (
      SELECT place FROM cold_chunks WHERE list = ${list} ORDER BY at DESC, place DESC LIMIT -1 OFFSET ${max})`;
  },
});
