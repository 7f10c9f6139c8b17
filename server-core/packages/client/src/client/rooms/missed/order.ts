/**
 * Shows the posts of rooms to the host in their order, and none twice. After a connect, live posts wait until the posts
 * that were missed before them have been shown.
 */
import { BoundedMap, DAY_MS } from '@tarvesk/basics';
import { type Fields, numberOr } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { ClientEvent } from '../../types/events.ts';
import { isKeyMissing } from '../journal/open.ts';
import { FAILED, type RoomMark, UNREAD } from './marks.ts';

export interface PostOrder {
  /** Shows a post that came over the live link. */
  showPost(event: ClientEvent): void;
  showEdit(event: ClientEvent): void;
  /**
   * Shows a post that was moved to another section. `isNew`: the post is still to be read with those that were missed.
   * Then it is shown now only if the user wrote it.
   */
  showMoved(event: ClientEvent, isNew?: boolean): void;
  /** Shows a post that the device has missed. `isThere`: the host has the post already, perhaps before an edit. */
  showMissed(event: ClientEvent, isThere?: boolean): void;
  /** The form in which the host has a post: the time of its last edit, 0, `FAILED` or `UNREAD`. Undefined: not known. */
  shownForm(roomId: string, id: string): number | undefined;
  /** Notes a post that the user has just written on this device. The host has it already. */
  noteOwn(roomId: string, post: Fields): void;
  /** From now on, live posts of a room wait for `letGo` if posts before them are missing. */
  holdBack(): void;
  /** Shows the live posts that wait in a room. Later ones are shown at once. */
  letGo(roomId: string): void;
  letGoAllBut(roomIds: Iterable<string>): void;
}

/** A post that can't be opened is tried again for this long. */
const UNREADABLE_MS = 7 * DAY_MS;
/** When a post seems to be missing, the room is compared after this time. The post may only be late. */
const GAP_MS = 30_000;
const REMEMBERED = 20_000;

/**
 * Live posts that wait for missed ones. When the connection ends they are dropped, and the next comparison reads them.
 */
const newWaiting = () => ({
  held: new Set<string>() as Set<string> | 'all',
  posts: new Map<string, (() => void)[]>(),
});

const idOf = ({ msgId, rseq }: ClientEvent): string => String(msgId || rseq);
const isWaiting = (event: ClientEvent): boolean => isKeyMissing(event) || event._ek === true;

export function postOrder(c: Client): PostOrder {
  /** By room and post id, the form in which the host has a post. It is kept longer than in the room's mark. */
  const shown = new BoundedMap<string, number>({ max: REMEMBERED });
  const waiting = () => c.link.connection.own(newWaiting);
  const headOf = (roomId: string): number => Math.max(0, c.rooms.marks.of(roomId)?.head ?? 0);
  const isOwn = (post: ClientEvent): boolean => ('author' in post ? post.author : post.from) === c.userId;

  function note(event: ClientEvent, form: number, applied?: unknown): void {
    const [roomId, id] = [event.roomId || '', idOf(event)];
    shown.set(`${roomId} ${id}`, form);
    // An edit that was made on this device doesn't tell the post's number, so the noted number stays.
    const add = ({ told }: RoomMark) => ({
      told: { ...told, [id]: [event.rseq || (told?.[id]?.[0] ?? 0), form] as const },
    });
    c.rooms.marks.change(roomId, add, applied);
  }

  function formOf(event: ClientEvent): number {
    if (!event.error) return event.editedAt ?? 0;
    return isWaiting(event) && (event.at ?? 0) > c.nowMs() - UNREADABLE_MS ? UNREAD : FAILED;
  }

  /**
   * Shows the host a post, unless it has the post with this edit or a later one. `isThere`: the host has the post,
   * perhaps before an edit.
   */
  function tell(event: ClientEvent, isThere = false): void {
    const known = c.rooms.shownForm(event.roomId || '', idOf(event)) ?? (isThere ? 0 : undefined);
    const form = formOf(event);
    if (form === UNREAD && event._ek) c.rooms.lookAgain();
    if (known !== undefined && (form <= known || isWaiting(event))) {
      // The host has this post, but its edit can't be opened yet. The edit is noted, and read again later.
      if (isWaiting(event) && form !== known) note(event, form);
      return;
    }
    const isNew = known === undefined || known < 0;
    if (isNew) note(event, form, c.delivery.emit(event));
    // An edited post is shown as an edit as well. A host that has the post without the edit would ignore a repeated
    // post.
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
        // If the host doesn't have the post yet, its edit is shown as a new post.
        tell(event, isOwn(event) || head < 0 || rseq <= head);
      });
    },

    showMoved(event, isNew = false) {
      if (event._ignore) return;
      c.delivery.deleted.restore(event.msgId, event.roomId || '');
      if (isNew && !isOwn(event)) return;
      note(event, formOf(event), c.delivery.emit({ ...event, kind: 'edit' } as ClientEvent));
    },

    /** The user's own posts come as copies from his other devices. Only their edits may have no copy. */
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
