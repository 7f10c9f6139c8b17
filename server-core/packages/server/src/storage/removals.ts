/** Which files were deleted lately: what is still on its way under such an id must not bring the file back. */
import { BoundedMap } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import { originMark, originOfFile, sharedName, uploaderMark } from './foreign.ts';
import { isSafeId, tagOf } from './tags.ts';

/** Other homeservers try for days to hand over a copy, but hear of the deletion themselves by then. */
const REMEMBERED_MS = 24 * 3_600_000;
/** A few of the largest deletions. */
const MAX_REMEMBERED = 20_000;

/** What is known of a file before it is stored. */
interface Coming {
  readonly owner?: string | undefined;
  readonly dm?: unknown;
}

/** Whoever may read a file knows its id, so a removal counts for those files alone that are its maker's to take away. */
export class Removals {
  #count = 0;
  readonly #removed: BoundedMap<string, number>;

  constructor(now: () => number) {
    this.#removed = new BoundedMap({ max: MAX_REMEMBERED, ttlMs: REMEMBERED_MS, now });
  }

  /** Without `who` it counts for everybody's. */
  note(id: string, who?: string): void {
    if (!isSafeId(id)) return;
    const marks = who === undefined ? [''] : [uploaderMark(who), originMark(homeOf(who))];
    this.#count++;
    for (const mark of marks) this.#removed.set(`${sharedName(id)} ${mark}`, this.#count);
  }

  #last(id: string, { owner = '', dm }: Coming): number {
    const users = [owner, ...(tagOf({ dm }).dm ?? [])];
    const marks = ['', originOfFile(id) ?? '', ...users.map(uploaderMark)];
    return Math.max(...marks.map((mark) => this.#removed.get(`${sharedName(id)} ${mark}`) ?? 0));
  }

  has(id: string, file: Coming = {}): boolean {
    return this.#last(id, file) > 0;
  }

  /** Tells later whether the file was deleted since this call. */
  watch(id: string, file: Coming): () => boolean {
    const before = this.#count;
    return () => this.#count > before && this.#last(id, file) > before;
  }
}
