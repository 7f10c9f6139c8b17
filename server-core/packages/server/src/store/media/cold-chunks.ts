/** Lists of chunks that the homeserver has stored on the distributed drive. */
import type { StoreCore } from '../database/core.ts';

/**
 * `delete`: to be deleted from the drive. `held`: to be deleted once no backup needs them. `trying`: being uploaded
 * now; after a crash nobody else would know of them. `pins:…`: what one of the administrator's own drives must hold.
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

  /** The oldest chunks of a list. */
  listedChunks: (list: ChunkList, { before = Number.MAX_SAFE_INTEGER, limit = -1 } = {}): string[] =>
    core._texts`SELECT id FROM cold_chunks WHERE list = ${list} AND at < ${before} ORDER BY at, place
      LIMIT ${limit}`,

  countChunks: (list: ChunkList): number =>
    core._number`SELECT count(*) FROM cold_chunks WHERE list = ${list}`,

  /** Removes the oldest chunks, until `max` are left. */
  trimChunks(list: ChunkList, max: number): void {
    core._run`DELETE FROM cold_chunks WHERE place IN (
      SELECT place FROM cold_chunks WHERE list = ${list} ORDER BY at DESC, place DESC LIMIT -1 OFFSET ${max})`;
  },
});
