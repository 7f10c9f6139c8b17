/**
 * Brings the posts of rooms to the host: each form of a post once, by whichever road it comes first. After a connect, live posts
 * wait until the host has what was missed before them.
 */
import { BoundedMap, DAY_MS } from '@tarvesk/basics';
import { type Fields, numberOr } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { ClientEvent } from '../../types/events.ts';
import { isKeyMissing } from '../journal/open.ts';
import { FAILED, type RoomMark, UNREAD } from './marks.ts';

export interface PostOrder {
  /** A post that came live. */
  showPost(event: ClientEvent): void;
  showEdit(event: ClientEvent): void;
  /**
   * A post that was moved to another section, where the host may see it for the first time. `isNew`: the journal is still to be
   * read up to it. Then only the user's own posts are shown, which are not read there.
   */
  showMoved(event: ClientEvent, isNew?: boolean): void;
  /** A post that was read after the connect. `isThere`: the host has it in some form. */
  showMissed(event: ClientEvent, isThere?: boolean): void;
  /** The form in which the host has a post, as far as that is remembered. */
  shownForm(roomId: string, id: string): number | undefined;
  /** A post that the user has just written here: the host has it already. */
  noteOwn(roomId: string, post: Fields): void;
  /** From now on posts behind a gap wait for `letGo`. */
  holdBack(): void;
  /** Shows what waits in the room. From then on nothing waits there. */
  letGo(roomId: string): void;
  letGoAllBut(roomIds: Iterable<string>): void;
}

/** After this time a post that could not be opened is given up. */
const UNREADABLE_MS = 7 * DAY_MS;
/** A post that seems to be missing may only be late: it is looked for after this time. */
const GAP_MS = 30_000;
const REMEMBERED = 20_000;

/** Posts that still wait when the connection ends are read in the journal after the next one. */
const newWaiting = () => ({
  held: new Set<string>() as Set<string> | 'all',
  posts: new Map<string, (() => void)[]>(),
});

const idOf = ({ msgId, rseq }: ClientEvent): string => String(msgId || rseq);
const isWaiting = (event: ClientEvent): boolean => isKeyMissing(event) || event._ek === true;

export function postOrder(c: Client): PostOrder {
  /** Room and post to the form that the host has, also for posts that the marks have forgotten. */
  const shown = new BoundedMap<string, number>({ max: REMEMBERED });
  const waiting = () => c.link.connection.own(newWaiting);
  const headOf = (roomId: string): number => Math.max(0, c.rooms.marks.of(roomId)?.head ?? 0);
  const isOwn = (post: ClientEvent): boolean => ('author' in post ? post.author : post.from) === c.userId;

  function note(event: ClientEvent, form: number, applied?: unknown): void {
    const [roomId, id] = [event.roomId || '', idOf(event)];
    shown.set(`${roomId} ${id}`, form);
    // An edit that was made here doesn't name the post's number.
    const add = ({ told }: RoomMark) => ({
      told: { ...told, [id]: [event.rseq || (told?.[id]?.[0] ?? 0), form] as const },
    });
    c.rooms.marks.change(roomId, add, applied);
  }

  function formOf(event: ClientEvent): number {
    if (!event.error) return event.editedAt ?? 0;
    return isWaiting(event) && (event.at ?? 0) > c.nowMs() - UNREADABLE_MS ? UNREAD : FAILED;
  }

  /** Tells the host of a post, unless it has this form or a later one. `isThere`: the host has the post in some form. */
  function tell(event: ClientEvent, isThere = false): void {
    const known = c.rooms.shownForm(event.roomId || '', idOf(event)) ?? (isThere ? 0 : undefined);
    const form = formOf(event);
    if (form === UNREAD && event._ek) c.rooms.lookAgain();
    if (known !== undefined && (form <= known || isWaiting(event))) {
      // An edit that can't be read yet is noted, so that it is read later. So is a post that was given up.
      if (isWaiting(event) && form !== known) note(event, form);
      return;
    }
    const isNew = known === undefined || known < 0;
    if (isNew) note(event, form, c.delivery.emit(event));
    // An edited post comes as an edit, too: a host that has stored its old form would pass over the repeated post.
    if (!isNew || form > 0) note(event, form, c.delivery.emit({ ...event, kind: 'edit' } as ClientEvent));
  }

  function lookForGap(roomId: string, rseq: number): void {
    if (rseq > headOf(roomId)) c.rooms.lookForNews(GAP_MS, roomId);
  }

  function inOrder({ roomId, rseq = 0 }: ClientEvent, show: () => void): void {
    const { held, posts } = waiting();
    const room = roomId || '';
    if ((held === 'all' || held.has(room)) && rseq > headOf(room) + 1)
      posts.set(room, [...(posts.get(room) ?? []), show]);
    else show();
  }

  function letGo(roomId: string): void {
    const { held, posts } = waiting();
    if (held !== 'all') held.delete(roomId);
    const shows = posts.get(roomId) ?? [];
    posts.delete(roomId);
    for (const show of shows) show();
  }

  return {
    showPost(event) {
      inOrder(event, () => {
        tell(event);
        lookForGap(event.roomId || '', event.rseq ?? 0);
      });
    },

    showEdit(event) {
      inOrder(event, () => {
        const { roomId, rseq = 0 } = event;
        const { head = -1 } = c.rooms.marks.of(roomId || '') ?? {};
        // An edit of a post that the host has yet to get is shown as that post.
        tell(event, isOwn(event) || head < 0 || rseq <= head);
      });
    },

    showMoved(event, isNew = false) {
      if (event._ignore) return;
      c.delivery.deleted.restore(event.msgId, event.roomId || '');
      if (isNew && !isOwn(event)) return;
      note(event, formOf(event), c.delivery.emit({ ...event, kind: 'edit' } as ClientEvent));
    },

    /** Own posts come as copies from the device that wrote them. Of their edits there may be none. */
    showMissed(post, isThere) {
      if (post._ignore) return;
      if (!isOwn(post)) tell({ ...post, _catchup: true }, isThere);
      else if (post.editedAt) tell(post, true);
    },

    shownForm: (roomId, id) => shown.get(`${roomId} ${id}`) ?? c.rooms.marks.of(roomId)?.told?.[id]?.[1],

    noteOwn(roomId, { msgId, rseq, editedAt }) {
      const number = numberOr(rseq, 0);
      note({ kind: 'text', roomId, msgId, rseq: number } as ClientEvent, numberOr(editedAt, 0));
      lookForGap(roomId, number);
    },

    holdBack() {
      waiting().held = 'all';
    },

    letGo,

    letGoAllBut(roomIds) {
      const state = waiting();
      const { held, posts } = state;
      state.held = new Set([...roomIds].filter((id) => held === 'all' || held.has(id)));
      for (const id of posts.keys()) if (!state.held.has(id)) letGo(id);
    },
  };
}
