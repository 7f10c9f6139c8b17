/** Which files were deleted lately: what is still on its way under such an id must not bring the file back. */
import { BoundedMap } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import { originMark, originOfFile, sharedName, uploaderMark } from './foreign.ts';
import { chatOf, isSafeId, type Told, tagOf } from './tags.ts';

/** Other homeservers try for days to hand over a copy, but hear of the deletion themselves by then. */
const REMEMBERED_MS = 24 * 3_600_000;
/** A few of the largest deletions. */
const MAX_REMEMBERED = 20_000;

/** What is known of a file before it is stored. */
interface Coming extends Told {
  readonly owner?: string | undefined;
}

/**
 * Whoever may read a file knows its id, so a removal counts for those files alone that are its maker's to take away. Those of
 * deleted messages and chats are known by these.
 */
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

  /** Without a message all that the chat had until now. */
  noteChat(chat: string, msgId = ''): void {
    this.#removed.set(`${chat} ${msgId}`, ++this.#count);
  }

  #last(id: string, { owner = '', ...tags }: Coming, isWatched = false): number {
    const told = tagOf(tags);
    const { dm, msg } = told;
    const marks = ['', originOfFile(id) ?? '', ...[owner, ...(dm ?? [])].map(uploaderMark)];
    const chat = chatOf(told);
    const keys = [
      ...marks.map((mark) => `${sharedName(id)} ${mark}`),
      ...(msg ? [`${chat} ${msg}`] : []),
      // The chat goes on: only what is stored at that moment belongs to what was erased.
      ...(isWatched ? [`${chat} `] : []),
    ];
    return Math.max(...keys.map((key) => this.#removed.get(key) ?? 0));
  }

  /** Whether the message that names the file was deleted. */
  hasMessage(told: Told): boolean {
    const tags = tagOf(told);
    return tags.msg !== undefined && this.#removed.has(`${chatOf(tags)} ${tags.msg}`);
  }

  has(id: string, file: Coming = {}): boolean {
    return this.#last(id, file) > 0;
  }

  /** Tells later whether the file was deleted since this call. */
  watch(id: string, file: Coming): () => boolean {
    const before = this.#count;
    return () => this.#count > before && this.#last(id, file, true) > before;
  }
}
