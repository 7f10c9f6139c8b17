/** What a host has of a room: when it has all, and from where it lacks something. */
import { EDIT_WINDOW_MS, listOf, numberOr } from '@tarvesk/wire';
import { HOMES_CLOCKS_MS } from '../../net/server-clock.ts';

/** `form`: the time of the last edit, 0 for a post as it was written, `FAILED` or `UNREAD`. */
type ToldPost = readonly [rseq: number, form: number];

/** The host has all posts up to the number `head`, the room as it was at `changedAt`, and all edits until `editedAt`. */
export interface RoomMark {
  /** Below 0 while nobody has told the number: the host has the posts that were written until `changedAt`. */
  readonly head: number;
  readonly changedAt: number;
  readonly editedAt: number;
  /** The lowest number that is still there. Older posts were deleted by their age. */
  readonly first: number;
  /** Posts by their ids for which the head is not enough: those behind it, edited ones, and those that could not be read. */
  readonly told?: Readonly<Record<string, ToldPost>>;
  /** Sections that the user has muted, each with the last number before that. */
  readonly muted?: Readonly<Record<string, number>>;
}

/** The mark of a room whose posts until this time are left to the host. */
export const markUntil = (time: number): RoomMark => {
  const at = time - HOMES_CLOCKS_MS;
  return { head: -1, changedAt: at, editedAt: at, first: 1 };
};

export const FAILED = -1;
/** The post's key was missing, or its author's homeserver was silent: a later try may read it. */
export const UNREAD = -2;

const MAX_TOLD = 500;

/** Reads a homeserver's answer. A time in the future counts as now, else changes until then would pass for known. */
export const markFrom = (value: unknown, now: number): RoomMark => {
  const [head = 0, changedAt = 0, editedAt = 0, first = 0] = listOf(value).map((number) =>
    numberOr(number, 0),
  );
  return { head, changedAt: Math.min(changedAt, now), editedAt: Math.min(editedAt, now), first };
};

/** Moves the head on to the next gap, and forgets the posts for which the head is enough. */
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

/** Posts that were written before this time can't have been edited since the mark. */
export const editableSince = ({ changedAt, editedAt }: RoomMark): number =>
  Math.max(0, (editedAt || changedAt) - EDIT_WINDOW_MS);

export const hasLess = (known: RoomMark, now: RoomMark): boolean =>
  known.changedAt > 0 && now.first > known.first;
