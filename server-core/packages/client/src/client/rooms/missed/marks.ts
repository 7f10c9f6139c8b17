/** The mark of a room says up to which post, edit and change of settings the host has everything. */
import { EDIT_WINDOW_MS, listOf, numberOr } from '@tarvesk/wire';
import { HOMES_CLOCKS_MS } from '../../net/server-clock.ts';

/** A post that the host has. `form` is the time of its last edit, 0 for an unedited post, or `FAILED` or `UNREAD`. */
type ToldPost = readonly [rseq: number, form: number];

/** The host has all posts up to number `head`, all edits until `editedAt`, and the room as of `changedAt`. */
export interface RoomMark {
  /** The last post that the host has. -1: its number is unknown, and the host has all posts until `changedAt`. */
  readonly head: number;
  readonly changedAt: number;
  readonly editedAt: number;
  /** The number of the oldest post that auto-delete has left in the room. */
  readonly first: number;
  /**
   * Posts that `head` doesn't cover, by id: later ones that came live, edited ones, and those that could not be read.
   */
  readonly told?: Readonly<Record<string, ToldPost>>;
  /** The muted sections, each with the number of the last post before the user muted it. */
  readonly muted?: Readonly<Record<string, number>>;
}

/** The mark of a room that the host has read by itself until `time`. */
export const markUntil = (time: number): RoomMark => {
  const at = time - HOMES_CLOCKS_MS;
  return { head: -1, changedAt: at, editedAt: at, first: 1 };
};

export const FAILED = -1;
/** A post that a later try may open: its key was missing, or its author's homeserver was silent. */
export const UNREAD = -2;

const MAX_TOLD = 500;

/** Reads a homeserver's answer. A future time is replaced by the present, or later changes would be missed. */
export const markFrom = (value: unknown, now: number): RoomMark => {
  const [head = 0, changedAt = 0, editedAt = 0, first = 0] = listOf(value).map((number) =>
    numberOr(number, 0),
  );
  return { head, changedAt: Math.min(changedAt, now), editedAt: Math.min(editedAt, now), first };
};

/** Moves `head` past all posts that the host has without a gap, and drops the entries that are no longer needed. */
export function settled(mark: RoomMark): RoomMark {
  const { told, ...rest } = mark;
  const posts = Object.entries(told ?? {});
  const numbers = new Set(posts.map(([, [rseq]]) => rseq));
  let { head } = mark;
  while (head >= 0 && numbers.has(head + 1)) head++;
  const kept = posts.filter(
    ([, [rseq, form]]) => rseq > head || form === UNREAD || form > editableSince(mark),
  );
  return { ...rest, head, ...(kept.length > 0 && { told: Object.fromEntries(kept.slice(-MAX_TOLD)) }) };
}

/** Posts that are older than this time can't have been edited since the mark was made. */
export const editableSince = ({ changedAt, editedAt }: RoomMark): number =>
  Math.max(0, (editedAt || changedAt) - EDIT_WINDOW_MS);

export const hasLess = (known: RoomMark, now: RoomMark): boolean =>
  known.changedAt > 0 && now.first > known.first;
