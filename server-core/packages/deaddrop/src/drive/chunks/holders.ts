/** Notes which drives, of those connected to this node, have confirmed a copy of a chunk. */
import type { Stay } from '../workers/workers.ts';

/** The most chunks that are noted. About the others, the drives are asked again. */
const MAX_CHUNKS = 1_000_000;

export class Holders {
  /** By chunk, the stays of drives that have confirmed a copy. Once a drive leaves, its copies no longer count. */
  readonly #stays = new Map<string, readonly Stay[]>();

  get size(): number {
    return this.#stays.size;
  }

  add(chunkId: string, stay: Stay): void {
    const present = this.of(chunkId);
    if (present.includes(stay)) return;
    this.#stays.set(chunkId, [...present, stay]);
    const [oldest = ''] = this.#stays.keys();
    if (this.#stays.size > MAX_CHUNKS) this.#stays.delete(oldest);
  }

  of = (chunkId: string): readonly Stay[] => (this.#stays.get(chunkId) ?? []).filter(({ isOver }) => !isOver);

  has = (chunkId: string, driveId: string): boolean =>
    this.of(chunkId).some((stay) => stay.driveId === driveId);

  remove(chunkId: string, driveId: string): void {
    const left = this.of(chunkId).filter((stay) => stay.driveId !== driveId);
    if (left.length > 0) this.#stays.set(chunkId, left);
    else this.#stays.delete(chunkId);
  }
}
