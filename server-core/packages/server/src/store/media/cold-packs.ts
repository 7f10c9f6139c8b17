/** Which small files lie in which pack on the drive fleet. */
import { num, type StoreCore, textOrNull } from '../database/core.ts';

export interface ColdPack {
  readonly id: string;
  /** The sealed chunk and its nonce. */
  readonly c: { readonly id: string; readonly n: string };
  readonly ep: string;
  readonly pin: string | null;
  readonly bytes: number;
}

/** Where a file lies in its pack. */
export type PackPlace = readonly [offset: number, length: number];

export const coldPackOps = (core: StoreCore) => {
  function getPack(id: string): ColdPack | null {
    const row = core._p('SELECT * FROM cold_packs WHERE id = ?').get(id);
    if (!row) return null;
    const c = { id: String(row.chunk), n: String(row.nonce) };
    return { id, c, ep: String(row.ep), pin: textOrNull(row.pin), bytes: num(row.bytes) };
  }

  function dropPack(id: string): void {
    core._tx(() => {
      core._p('DELETE FROM cold_packed WHERE pack = ?').run(id);
      core._p('DELETE FROM cold_packs WHERE id = ?').run(id);
    });
  }

  return {
    getPack,
    dropPack,

    putPack({ id, c, ep, pin, bytes }: ColdPack, files: ReadonlyMap<string, PackPlace>): void {
      core._tx(() => {
        core
          ._p('REPLACE INTO cold_packs (id, chunk, nonce, ep, pin, bytes, live) VALUES (?, ?, ?, ?, ?, ?, 0)')
          .run(id, c.id, c.n, ep, pin, bytes);
        const insert = core._p('REPLACE INTO cold_packed (pack, file, off, len) VALUES (?, ?, ?, ?)');
        for (const [file, [off, len]] of files) insert.run(id, file, off, len);
        core
          ._p('UPDATE cold_packs SET live = (SELECT sum(len) FROM cold_packed WHERE pack = id) WHERE id = ?')
          .run(id);
      });
    },

    packedFiles: (id: string): [file: string, place: PackPlace][] =>
      core
        ._p('SELECT file, off, len FROM cold_packed WHERE pack = ? ORDER BY off')
        .all(id)
        .map(({ file, off, len }) => [String(file), [num(off), num(len)]]),

    /** Gives the pack when this was its last file: it is forgotten then. */
    unpack(id: string, file: string): ColdPack | null {
      return core._tx(() => {
        const gone = core
          ._p('DELETE FROM cold_packed WHERE pack = ? AND file = ? RETURNING len')
          .get(id, file);
        if (!gone) return null;
        core._p('UPDATE cold_packs SET live = live - ? WHERE id = ?').run(num(gone.len), id);
        if (core._p('SELECT 1 FROM cold_packed WHERE pack = ? LIMIT 1').get(id)) return null;
        const pack = getPack(id);
        dropPack(id);
        return pack;
      });
    },

    /** Packs that are mostly files which are gone. */
    sparsePacks: (): string[] =>
      core
        ._p('SELECT id FROM cold_packs WHERE live * 2 < bytes')
        .all()
        .map(({ id }) => String(id)),

    countPacks: (): number => num(core._p('SELECT count(*) AS count FROM cold_packs').get()?.count),
  };
};
