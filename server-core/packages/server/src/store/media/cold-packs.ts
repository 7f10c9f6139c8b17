/** Packs on the distributed drive. Each holds several small files. */
import { num, type StoreCore, textOrNull } from '../database/core.ts';

export interface ColdPack {
  readonly id: string;
  /** The id of the sealed chunk, and its nonce. */
  readonly c: { readonly id: string; readonly n: string };
  readonly ep: string;
  readonly pin: string | null;
  readonly bytes: number;
}

/** Where a file lies in its pack. */
export type PackPlace = readonly [offset: number, length: number];

export const coldPackOps = (core: StoreCore) => {
  function getPack(id: string): ColdPack | null {
    const row = core._get`SELECT * FROM cold_packs WHERE id = ${id}`;
    if (!row) return null;
    const c = { id: String(row.chunk), n: String(row.nonce) };
    return { id, c, ep: String(row.ep), pin: textOrNull(row.pin), bytes: num(row.bytes) };
  }

  function dropPack(id: string): void {
    core._tx(() => {
      core._run`DELETE FROM cold_packed WHERE pack = ${id}`;
      core._run`DELETE FROM cold_packs WHERE id = ${id}`;
    });
  }

  return {
    getPack,
    dropPack,

    putPack({ id, c, ep, pin, bytes }: ColdPack, files: ReadonlyMap<string, PackPlace>): void {
      core._tx(() => {
        core._run`REPLACE INTO cold_packs (id, chunk, nonce, ep, pin, bytes, live)
          VALUES (${id}, ${c.id}, ${c.n}, ${ep}, ${pin}, ${bytes}, 0)`;
        for (const [file, [off, len]] of files)
          core._run`REPLACE INTO cold_packed (pack, file, off, len) VALUES (${id}, ${file}, ${off}, ${len})`;
        core._run`UPDATE cold_packs SET live = (SELECT sum(len) FROM cold_packed WHERE pack = id)
          WHERE id = ${id}`;
      });
    },

    packedFiles: (id: string): [file: string, place: PackPlace][] =>
      core._all`SELECT file, off, len FROM cold_packed WHERE pack = ${id} ORDER BY off`.map(
        ({ file, off, len }) => [String(file), [num(off), num(len)]],
      ),

    /**
     * Removes a file from its pack. If that was the last one, the pack is forgotten and returned, so that its chunk can
     * be deleted.
     */
    unpack(id: string, file: string): ColdPack | null {
      return core._tx(() => {
        const gone = core._get`DELETE FROM cold_packed WHERE pack = ${id} AND file = ${file} RETURNING len`;
        if (!gone) return null;
        core._run`UPDATE cold_packs SET live = live - ${num(gone.len)} WHERE id = ${id}`;
        if (core._has`SELECT 1 FROM cold_packed WHERE pack = ${id} LIMIT 1`) return null;
        const pack = getPack(id);
        dropPack(id);
        return pack;
      });
    },

    /** Packs of which more than half belongs to deleted files. */
    sparsePacks: (): string[] => core._texts`SELECT id FROM cold_packs WHERE live * 2 < bytes`,

    countPacks: (): number => core._number`SELECT count(*) FROM cold_packs`,
  };
};
