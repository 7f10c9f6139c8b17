/** Which files were deleted lately: what is still on its way under such an id must not bring the file back. */
import { BoundedMap } from '@tarvesk/basics';
import { sharedName } from './foreign.ts';
import { isSafeId } from './tags.ts';

/** Other homeservers try for days to hand over a copy, but hear of the deletion themselves by then. */
const REMEMBERED_MS = 24 * 3_600_000;
/** A few of the largest deletions. */
const MAX_REMEMBERED = 20_000;

export class Removals {
  #count = 0;
  readonly #removed: BoundedMap<string, number>;

  constructor(now: () => number) {
    this.#removed = new BoundedMap({ max: MAX_REMEMBERED, ttlMs: REMEMBERED_MS, now });
  }

  note(id: string): void {
    if (isSafeId(id)) this.#removed.set(sharedName(id), ++this.#count);
  }

  has(id: string): boolean {
    return this.#removed.has(sharedName(id));
  }

  /** Tells later whether the file was deleted since this call. */
  watch(id: string): () => boolean {
    const before = this.#count;
    return () => (this.#removed.get(sharedName(id)) ?? 0) > before;
  }
}
