/** Remembers which files were deleted lately, so that an upload that is still on its way doesn't bring one back. */
import { BoundedMap } from '@tarvesk/basics';
import { homeOf, textsOf } from '@tarvesk/wire';
import { originMark, originOfFile, sharedName, uploaderMark } from './foreign.ts';
import { chatOf, isSafeId, type Told, tagOf } from './tags.ts';

/** How long deletions are remembered. By then other homeservers have heard of them, and send no more copies. */
const REMEMBERED_MS = 24 * 3_600_000;
/** How many deletions are remembered. The largest chats have thousands of files. */
const MAX_REMEMBERED = 20_000;

/** What is known of a file whose upload is under way. */
interface Coming extends Told {
  readonly owner?: string | undefined;
}

/** The message of the file, if it is known. */
function messageOf(told: Told): string[] {
  const { msg, ...chat } = tagOf(told);
  return msg === undefined ? [] : [`${chatOf(chat)} ${msg}`];
}

/**
 * Remembers deletions, each with the user who has made it. Everybody who may read a file knows its id, so a deletion
 * counts only for files of that user. Files of deleted messages and chats are found by the message or chat.
 */
export class Removals {
  #count = 0;
  readonly #removed: BoundedMap<string, number>;

  constructor(now: () => number) {
    this.#removed = new BoundedMap({ max: MAX_REMEMBERED, ttlMs: REMEMBERED_MS, now });
  }

  /** Notes that a file was deleted. Without `who`, the deletion counts for everybody's files with this id. */
  note(id: string, who?: string): void {
    if (isSafeId(id)) this.#note(sharedName(id), who);
  }

  /**
   * Notes that a message was deleted, or without `msgId` a whole chat. With `author`, only his files are meant, since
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

  /** The number of the last deletion of one of these names by somebody who may own the file. 0 for none. */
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

  /** Call it when a file begins to arrive. It gives a function that tells whether the file was deleted since. */
  watch(id: string, file: Coming): () => boolean {
    const before = this.#count;
    // People may go on writing in an erased chat. Only files that were on their way when it was erased are refused.
    const names = [sharedName(id), `${chatOf(tagOf(file))} `];
    return () => this.hasMessage(id, file) || this.#last(names, id, file) > before;
  }
}
