/** Which files were deleted lately: what is still on its way under such an id must not bring the file back. */
import { BoundedMap } from '@tarvesk/basics';
import { homeOf, textsOf } from '@tarvesk/wire';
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

/** The message that names the file, if it is known. */
function messageOf(told: Told): string[] {
  const { msg, ...chat } = tagOf(told);
  return msg === undefined ? [] : [`${chatOf(chat)} ${msg}`];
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
    if (isSafeId(id)) this.#note(sharedName(id), who);
  }

  /** Without a message all that the chat had until now. With an author only his: others may have chosen the id as well. */
  noteChat(chat: string, msgId = '', author?: string): void {
    this.#note(`${chat} ${msgId}`, author);
  }

  #note(name: string, who?: string): void {
    const marks = who === undefined ? [''] : [uploaderMark(who), originMark(homeOf(who))];
    this.#count++;
    for (const mark of marks) this.#removed.set(`${name} ${mark}`, this.#count);
  }

  /** When one of these was deleted last by somebody whose file it may be. */
  #last(names: readonly string[], id: string, { owner = '', dm }: Coming): number {
    const marks = ['', originOfFile(id) ?? '', ...[owner, ...textsOf(dm)].map(uploaderMark)];
    const noted = names.flatMap((name) => marks.map((mark) => this.#removed.get(`${name} ${mark}`) ?? 0));
    return Math.max(0, ...noted);
  }

  /** Whether the message that names the file was deleted. */
  hasMessage(id: string, told: Told): boolean {
    return this.#last(messageOf(told), id, told) > 0;
  }

  has(id: string, file: Coming = {}): boolean {
    return this.#last([sharedName(id), ...messageOf(file)], id, file) > 0;
  }

  /** Tells later whether the file was deleted since this call, or its message before. */
  watch(id: string, file: Coming): () => boolean {
    const before = this.#count;
    // The chat goes on: only what is stored at that moment belongs to what was erased.
    const names = [sharedName(id), `${chatOf(tagOf(file))} `];
    return () => this.hasMessage(id, file) || this.#last(names, id, file) > before;
  }
}
