/** Remembers which files were deleted lately, so that an upload that is still on its way doesn't bring one back. */
import { BoundedMap } from '@tarvesk/basics';
import { homeOf, textsOf } from '@tarvesk/wire';
import { originMark, originOfFile, sharedName, uploaderMark } from './foreign.ts';
import { chatOf, isSafeId, type Told, tagOf } from './tags.ts';

/** Other homeservers may try for days to send a copy. By then they have heard of the deletion themselves. */
const REMEMBERED_MS = 24 * 3_600_000;
/** How many deletions are remembered. The largest chats have thousands of files. */
const MAX_REMEMBERED = 20_000;

/** What is known of a file that is on its way. */
interface Coming extends Told {
  readonly owner?: string | undefined;
}

/** The message of the file, if it is known. */
function messageOf(told: Told): string[] {
  const { msg, ...chat } = tagOf(told);
  return msg === undefined ? [] : [`${chatOf(chat)} ${msg}`];
}

/**
 * Everybody who may read a file knows its id. So a deletion only counts for files of the user who has deleted them.
 * Files of deleted messages and chats are found by the message or chat.
 */
export class Removals {
  #count = 0;
  readonly #removed: BoundedMap<string, number>;

  constructor(now: () => number) {
    this.#removed = new BoundedMap({ max: MAX_REMEMBERED, ttlMs: REMEMBERED_MS, now });
  }

  /** A file was deleted. Without `who` that counts for files of everybody. */
  note(id: string, who?: string): void {
    if (isSafeId(id)) this.#note(sharedName(id), who);
  }

  /**
   * A message was deleted, or without `msgId` a whole chat. With an author only that author's files are meant, since
   * others may have used the same message id.
   */
  noteChat(chat: string, msgId = '', author?: string): void {
    this.#note(`${chat} ${msgId}`, author);
  }

  #note(name: string, who?: string): void {
    const marks = who === undefined ? [''] : [uploaderMark(who), originMark(homeOf(who))];
    this.#count++;
    for (const mark of marks) this.#removed.set(`${name} ${mark}`, this.#count);
  }

  /** When one of these names was last deleted by somebody who may have owned the file; 0 for never. */
  #last(names: readonly string[], id: string, { owner = '', dm }: Coming): number {
    const marks = ['', originOfFile(id) ?? '', ...[owner, ...textsOf(dm)].map(uploaderMark)];
    const noted = names.flatMap((name) => marks.map((mark) => this.#removed.get(`${name} ${mark}`) ?? 0));
    return Math.max(0, ...noted);
  }

  /** Whether the message of the file was deleted. */
  hasMessage(id: string, told: Told): boolean {
    return this.#last(messageOf(told), id, told) > 0;
  }

  has(id: string, file: Coming = {}): boolean {
    return this.#last([sharedName(id), ...messageOf(file)], id, file) > 0;
  }

  /** To be called when a file begins to arrive. The function that it gives tells whether the file was deleted since. */
  watch(id: string, file: Coming): () => boolean {
    const before = this.#count;
    // An erased chat may go on. Only files that were on their way at that moment belong to what was erased.
    const names = [sharedName(id), `${chatOf(tagOf(file))} `];
    return () => this.hasMessage(id, file) || this.#last(names, id, file) > before;
  }
}
