/** Shows the host what has happened in one room since the last comparison. */
import { AppError } from '@tarvesk/basics';
import { textsOf } from '@tarvesk/wire';
import type { Connection } from '../../realtime/connection.ts';
import type { Client } from '../../types/client.ts';
import { editableSince, hasLess, markUntil, type RoomMark, UNREAD } from './marks.ts';

const MAX_CHANGED = 5000;
const PAGE = 150;
/** The first page of posts is short. On a slow line, users who open the app only briefly would never get a long one. */
const FIRST_PAGE = 20;

/**
 * Gives a function that reads what one room has missed. `now` is the room's present mark. It raises when a homeserver
 * is silent or the host has gone.
 */
export function catchingUp(c: Client, visit: Connection) {
  const { marks } = c.rooms;

  /** Waits for an answer, and raises if the host has gone meanwhile. The next host reads the room anew. */
  async function reply<T>(request: Promise<T>): Promise<T> {
    const answer = await request;
    if (visit.isOver) throw new AppError('соединение закрыто', { code: 'offline' });
    return answer;
  }

  const readPage = (roomId: string, afterR: number, limit: number) =>
    reply(c.getJournal(roomId, { afterR, limit }));

  async function readPosts(roomId: string, from: number): Promise<void> {
    for (let [afterR, limit] = [from, FIRST_PAGE]; ; limit = Math.min(2 * limit, PAGE)) {
      const { posts, more, headR } = await readPage(roomId, afterR, limit);
      // A post that came live may already be with the host: then the mark's number has moved past it.
      for (const post of posts) c.rooms.showMissed(post, (post.rseq ?? 0) <= (marks.of(roomId)?.head ?? 0));
      const last = posts.at(-1)?.rseq ?? afterR;
      const isEnd = !more || last <= afterR;
      const read = isEnd ? Math.max(last, headR) : last;
      marks.change(roomId, ({ head }) => ({ head: Math.max(head, read) }));
      await reply(c.delivery.commits.taken());
      if (isEnd) return;
      afterR = last;
    }
  }

  /** Reads the posts of a section that the user has just unmuted. They came while it was muted, and were not read. */
  async function readUnmuted(roomId: string, sec: string, from: number, head: number): Promise<void> {
    for (let afterR = from; afterR < head; ) {
      const { posts, more } = await readPage(roomId, afterR, PAGE);
      for (const post of posts) if (post.sec === sec) c.rooms.showMissed(post);
      afterR = (more && posts.at(-1)?.rseq) || head;
      marks.change(roomId, ({ muted }) => ({ muted: { ...muted, [sec]: afterR } }));
    }
  }

  /** Shows the host the room as it is now. Gives its muted sections with the last number before each was muted. */
  async function takeView(roomId: string, { head, muted = {} }: RoomMark): Promise<Record<string, number>> {
    c.rooms.forgetView(roomId);
    const room = await reply(c.getRoom(roomId));
    const off = textsOf(room.secOffMine);
    for (const [sec, from] of Object.entries(muted))
      if (!off.includes(sec)) await readUnmuted(roomId, sec, from, head);
    return Object.fromEntries(off.map((sec) => [sec, muted[sec] ?? head]));
  }

  /** Reads edited and moved posts again. Older homeservers name every post that may have been edited. */
  async function readChanges(roomId: string, known: RoomMark): Promise<void> {
    const changedSince = known.editedAt || known.changedAt;
    const sinceAt = Math.max(1, editableSince(known));
    const { items } = await reply(c.getJournalIds(roomId, { sinceAt, changedSince, limit: MAX_CHANGED }));
    const changed = new Map<number, 'edited' | 'moved'>();
    for (const { rseq, msgId, editedAt = 0, movedAt = 0 } of items) {
      if (movedAt >= changedSince && movedAt > 0) changed.set(rseq, 'moved');
      else if (rseq <= known.head && editedAt > (c.rooms.shownForm(roomId, String(msgId)) ?? 0))
        changed.set(rseq, 'edited');
    }
    let read = 0;
    for (const rseq of changed.keys()) {
      if (rseq <= read) continue;
      const last = Math.max(...[...changed.keys()].filter((other) => other < rseq + FIRST_PAGE));
      const { posts } = await readPage(roomId, rseq - 1, last - rseq + 1);
      for (const post of posts) {
        const change = changed.get(post.rseq ?? 0);
        if (change === 'moved') c.rooms.showMoved(post, (post.rseq ?? 0) > known.head);
        else if (change) c.rooms.showEdit(post);
      }
      read = posts.at(-1)?.rseq ?? rseq;
    }
  }

  async function readUnread(roomId: string, told: RoomMark['told'] = {}): Promise<void> {
    for (const [id, [rseq, form]] of Object.entries(told)) {
      if (form !== UNREAD) continue;
      const { posts } = await readPage(roomId, rseq - 1, 1);
      const post = posts.find((post) => post.rseq === rseq);
      if (post && !post._ignore) c.rooms.showMissed(post);
      else marks.change(roomId, (mark) => ({ told: { ...mark.told, [id]: [rseq, 0] } }));
    }
  }

  /** The number of the last post that was written up to the time `until`. */
  async function findHead(roomId: string, until: number): Promise<number> {
    const { items, headR } = await reply(c.getJournalIds(roomId, { sinceAt: until + 1, limit: 1 }));
    return items[0] ? items[0].rseq - 1 : headR;
  }

  /** The mark from which the room's posts have to be read. */
  async function startOf(roomId: string, mark: RoomMark, now: RoomMark): Promise<RoomMark> {
    if (mark.head < 0) {
      // After an update, a room that the user had just joined may have no time yet. Then it is read from now on.
      const since = mark.changedAt > 0 ? mark : markUntil(c.nowMs());
      const head = await findHead(roomId, since.changedAt);
      marks.change(roomId, () => ({ head }));
      return { ...since, head };
    }
    if (now.head >= mark.head) return mark;
    // The room's last number has gone back: its homeserver was restored from an old copy. The latest posts are read
    // again.
    const known = { head: Math.max(0, now.head - PAGE), told: {} };
    marks.change(roomId, () => known);
    return { ...mark, ...known };
  }

  return async (roomId: string, mark: RoomMark, now: RoomMark): Promise<void> => {
    const known = await startOf(roomId, mark, now);
    const { head, changedAt, editedAt } = known;
    const muted = now.changedAt === changedAt ? known.muted : await takeView(roomId, known);
    if (now.editedAt !== editedAt) await readChanges(roomId, known);
    if (now.head > head) await readPosts(roomId, head);
    await readUnread(roomId, known.told);
    const isPruned = hasLess(known, now);
    if (isPruned)
      c.delivery.emit({ kind: 'room-pruned', roomId, upTo: now.first - 1, before: 0, msgIds: null });
    if (isPruned || now.changedAt !== changedAt || now.editedAt !== editedAt)
      marks.change(roomId, ({ head }) => ({ ...now, ...(muted && { muted }), head }));
  };
}
