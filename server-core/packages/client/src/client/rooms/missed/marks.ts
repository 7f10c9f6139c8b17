/** What a host has of a room: when it has all, and from where it lacks something. */
import { EDIT_WINDOW_MS, listOf, numberOr } from '@tarvesk/wire';
import { HOMES_CLOCKS_MS } from '../../net/server-clock.ts';

/** `form`: the time of the last edit, 0 for a post as it was written, and below that an error. */
type ToldPost = readonly [rseq: number, form: number];

/** Its posts up to `head`, and the room and its edits as they were at these times. */
export interface RoomMark {
  /** Below 0 as long as nobody has told it: the host has what was written until `changedAt`. */
  readonly head: number;
  readonly changedAt: number;
  readonly editedAt: number;
  /** The lowest number that is still there: what was before it has outlived its time. */
  readonly first: number;
  /** By their ids, posts of which the head doesn't tell how the host has them: those after it, edited ones, unread ones. */
  readonly told?: Readonly<Record<string, ToldPost>>;
  /** Sections that the user has muted, to the last number before that. */
  readonly muted?: Readonly<Record<string, number>>;
}

/** The host has what was written until then, or reads it as it likes. */
export const markUntil = (time: number): RoomMark => {
  const at = time - HOMES_CLOCKS_MS;
  return { head: -1, changedAt: at, editedAt: at, first: 1 };
};

export const FAILED = -1;
/** The key, or the author's homeserver, was missing. */
export const UNREAD = -2;

const MAX_TOLD = 500;

/** As a homeserver gives it. A time that is still to come counts as now: what changes until then would pass for known. */
export const markFrom = (value: unknown, now: number): RoomMark => {
  const [head = 0, changedAt = 0, editedAt = 0, first = 0] = listOf(value).map((number) =>
    numberOr(number, 0),
  );
  return { head, changedAt: Math.min(changedAt, now), editedAt: Math.min(editedAt, now), first };
};

/** Moves the head on to the next gap, and forgets what it tells. */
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

/** What was written before that can't have been edited after the mark. */
export const editableSince = ({ changedAt, editedAt }: RoomMark): number =>
  Math.max(0, (editedAt || changedAt) - EDIT_WINDOW_MS);

export const hasLess = (known: RoomMark, now: RoomMark): boolean =>
  known.changedAt > 0 && now.first > known.first;
