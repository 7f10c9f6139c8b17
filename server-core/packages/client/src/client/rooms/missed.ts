/**
 * Finds out after each connect what the user's rooms did meanwhile, and gives the host the events that it would have had:
 * one comparison for all rooms, then a look at those that have changed.
 */
import { BoundedMap, DAY_MS, errorMessage, joinedAfresh } from '@tarvesk/basics';
import { CLIENT, type Fields, fieldsOf, listOf, nonEmpty, numberOr, textsOf } from '@tarvesk/wire';
import { after, retries, type Timer } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { isKeyMissing } from './journal/open.ts';

/** What the host has of a room: its posts up to `head`, and the room and its edits as they were at these times. */
export interface RoomMark {
  /** Below 0 where the user has only just come: what was written before, the host reads as it likes. */
  readonly head: number;
  readonly changedAt: number;
  readonly editedAt: number;
  /** The lowest number that is still there: what was before it has outlived its time. */
  readonly first: number;
  /** Posts whose key, or whose author's homeserver, was missing. */
  readonly unread?: readonly number[];
  /** Sections that the user has muted, to the last number before that. */
  readonly muted?: Readonly<Record<string, number>>;
}

export interface RoomMarks {
  /** The user is in none but these. */
  readonly rooms: ReadonlyMap<string, RoomMark>;
  /** Nobody could say. */
  readonly silent: ReadonlySet<string>;
}

export interface MissedNews {
  marksOf(roomIds: readonly string[]): Promise<RoomMarks>;
  lookForNews(ms: number): void;
  /** A post or an edit for the host, which gets each once, by whatever road it comes. */
  showPost(event: ClientEvent): void;
  showEdit(event: ClientEvent): void;
  /** The host knows of it already. */
  noteOwnPost(roomId: string, rseq: unknown): void;
  noteJoined(room: Fields, applied?: unknown): void;
  leaving<Reply>(roomId: string, request: () => Promise<Reply>): Promise<Reply>;
  /** What the other own devices are told, when the user has left a room here. */
  isOwnLeaving(event: ClientEvent): boolean;
  /** The host has been told that the user is in a room, or no more. */
  noteMembership(event: ClientEvent, applied: unknown): void;
}

/** Older homeservers answer for no more rooms that live elsewhere. */
const ASKED_AT_ONCE = 100;
const PAGE = 150;
const MAX_EDITED = 5000;
const EDITED_AT_ONCE = 30;
const MAX_UNREAD = 100;
/** So long authors may edit. */
const EDITABLE_MS = 2 * DAY_MS;
/** A post that nobody could open for so long won't be opened. */
const UNREADABLE_MS = 7 * DAY_MS;
/** What a homeserver told of a gap may only be late. */
const GAP_MS = 30_000;
const SILENT_MS = 5000;
const LONGEST_PAUSE_MS = 600_000;
const REMEMBERED = 20_000;

const UNKNOWN: RoomMark = { head: -1, changedAt: 0, editedAt: 0, first: 0 };

const markFrom = (value: unknown): RoomMark => {
  const [head = 0, changedAt = 0, editedAt = 0, first = 0] = listOf(value).map((number) =>
    numberOr(number, 0),
  );
  return { head, changedAt, editedAt, first };
};

export function missedNews(c: Client): MissedNews {
  const shown = new BoundedMap<string, true>({ max: REMEMBERED });
  /** Rooms of which the host has heard, and may not have stored that yet. */
  const told = new Map<string, RoomMark>();
  const left = new Set<string>();
  /** Room to the last number without a gap before it, which may not be stored yet. */
  const reached = new Map<string, number>();
  let due: { readonly at: number; readonly timer: Timer } | null = null;
  const again = retries(SILENT_MS, LONGEST_PAUSE_MS, () => compare());

  /** The mark moves once the host has stored what it stands for. */
  function update(roomId: string, change: (mark: RoomMark) => Partial<RoomMark>, applied?: unknown): void {
    const stored = () => {
      const mark = c.roomMarks?.get(roomId);
      if (mark) c.roomMarks?.set(roomId, { ...mark, ...change(mark) });
    };
    c.delivery.track({ p: applied, stored });
  }

  function moveTo(roomId: string, rseq: number, applied?: unknown): void {
    reached.set(roomId, rseq);
    update(roomId, ({ head }) => ({ head: Math.max(head, rseq) }), applied);
  }

  function follow(roomId: string, rseq: number, applied?: unknown): void {
    const last = Math.max(reached.get(roomId) ?? 0, c.roomMarks?.get(roomId)?.head ?? 0);
    if (rseq === last + 1) moveTo(roomId, rseq, applied);
    else if (rseq > last) c.rooms.lookForNews(GAP_MS);
  }

  function noteUnread(roomId: string, { rseq = 0, error, _ek, at, ...event }: ClientEvent): void {
    const mayOpen = isKeyMissing({ error, ...event } as ClientEvent) || _ek === true;
    const isWaiting = mayOpen && (at ?? 0) > c.nowMs() - UNREADABLE_MS;
    if (!isWaiting && !c.roomMarks?.get(roomId)?.unread?.includes(rseq)) return;
    update(roomId, ({ unread = [] }) => {
      const others = unread.filter((number) => number !== rseq);
      return { unread: isWaiting ? [...others, rseq].slice(-MAX_UNREAD) : others };
    });
  }

  /** Null: the host has it. */
  function emitOnce(event: ClientEvent): unknown {
    const { roomId, msgId, editedAt, error } = event;
    const name = `${roomId} ${msgId} ${editedAt ?? ''} ${error ?? ''}`;
    if (msgId && shown.has(name)) return null;
    shown.set(name, true);
    return c.delivery.emit(event);
  }

  /** Own posts come as copies from the device that wrote them, and their edits not always. */
  function showMissed(roomId: string, post: ClientEvent): unknown {
    if (post._ignore) return null;
    const author = 'author' in post ? post.author : post.from;
    if (author === c.userId) return post.editedAt ? emitOnce({ ...post, kind: 'edit' } as ClientEvent) : null;
    noteUnread(roomId, post);
    return emitOnce({ ...post, _catchup: true });
  }

  async function readPosts(roomId: string, from: number, head: number): Promise<void> {
    for (let afterR = from; ; ) {
      const { posts, more } = await c.getJournal(roomId, { afterR, limit: PAGE });
      const applied = Promise.all(posts.map((post) => showMissed(roomId, post)));
      const last = posts.at(-1)?.rseq ?? afterR;
      const isEnd = !more || last <= afterR;
      moveTo(roomId, isEnd ? Math.max(last, head) : last, applied);
      if (isEnd) return;
      afterR = last;
    }
  }

  /** What came while the user had muted its section lies before the mark. */
  async function readUnmuted(roomId: string, sec: string, from: number, head: number): Promise<void> {
    for (let afterR = from; afterR < head; ) {
      const { posts, more } = await c.getJournal(roomId, { afterR, limit: PAGE });
      for (const post of posts) if (post.sec === sec) showMissed(roomId, post);
      if (!more) return;
      afterR = posts.at(-1)?.rseq ?? head;
    }
  }

  /** Gives the sections that are muted now. */
  async function takeView(roomId: string, { head, muted = {} }: RoomMark): Promise<Record<string, number>> {
    const room = await c.getRoom(roomId);
    c.delivery.emit({ kind: 'room-settings', roomId, room });
    const off = textsOf(room.secOffMine);
    for (const [sec, from] of Object.entries(muted))
      if (!off.includes(sec)) await readUnmuted(roomId, sec, from, head);
    return Object.fromEntries(off.map((sec) => [sec, muted[sec] ?? Math.max(head, 0)]));
  }

  async function readOne(roomId: string, rseq: number): Promise<ClientEvent | undefined> {
    const { posts } = await c.getJournal(roomId, { afterR: rseq - 1, limit: 1 });
    return posts.find((post) => post.rseq === rseq);
  }

  async function readEdits(roomId: string, { head, changedAt, editedAt }: RoomMark): Promise<void> {
    const sinceAt = Math.max(1, (editedAt || changedAt) - EDITABLE_MS);
    const { items } = await c.getJournalIds(roomId, { sinceAt, limit: MAX_EDITED });
    let read = 0;
    for (const { rseq, msgId, editedAt } of items) {
      if (!editedAt || rseq <= read || rseq > head || shown.has(`${roomId} ${msgId} ${editedAt} `)) continue;
      const { posts } = await c.getJournal(roomId, { afterR: rseq - 1, limit: EDITED_AT_ONCE });
      for (const post of posts) if (post.editedAt && (post.rseq ?? 0) <= head) c.rooms.showEdit(post);
      read = posts.at(-1)?.rseq ?? rseq;
    }
  }

  async function readUnread(roomId: string, unread: readonly number[]): Promise<void> {
    for (const rseq of unread) {
      const post = await readOne(roomId, rseq);
      if (post) showMissed(roomId, post);
      if (!post || post._ignore) noteUnread(roomId, { kind: 'gk-del', del: true, rseq });
    }
  }

  async function catchUp(roomId: string, known: RoomMark, now: RoomMark): Promise<void> {
    const { head, changedAt, editedAt, unread = [] } = known;
    const muted = now.changedAt === changedAt ? known.muted : await takeView(roomId, known);
    if (head >= 0) {
      if (now.editedAt !== editedAt) await readEdits(roomId, known);
      if (now.head > head) await readPosts(roomId, head, now.head);
      await readUnread(roomId, unread);
    }
    // A homeserver that was restored may go on from an earlier number.
    const isElse = head < 0 || now.head < head;
    const isPruned = changedAt > 0 && now.first > known.first;
    if (isPruned)
      c.delivery.emit({ kind: 'room-pruned', roomId, upTo: now.first - 1, before: 0, msgIds: null });
    if (isElse || isPruned || now.changedAt !== changedAt || now.editedAt !== editedAt)
      update(roomId, (mark) => ({ ...now, ...(muted && { muted }), head: isElse ? now.head : mark.head }));
  }

  async function show(roomId: string, now: RoomMark): Promise<void> {
    const known = c.roomMarks?.get(roomId) ?? told.get(roomId);
    if (known) return catchUp(roomId, known, now);
    const room = { ...(await c.getRoom(roomId)), headR: now.head };
    c.delivery.emit({ kind: 'invited', room, _catchup: true });
    update(roomId, () => now);
  }

  /** The state of an earlier version has no marks: the host has read its rooms by itself until now. */
  function heardOf(): string[] {
    const keyRooms = Object.keys(c.channelKeys).map((name) => name.split('~', 1)[0] ?? '');
    return [...new Set([...c._groups, ...c._privateChannels, ...keyRooms])];
  }

  function forget(roomId: string, applied?: unknown): void {
    told.delete(roomId);
    reached.delete(roomId);
    c.delivery.track({ p: applied, stored: () => c.roomMarks?.delete(roomId) });
  }

  async function ask(body: Fields): Promise<RoomMarks> {
    const reply = await c._post(`${CLIENT}rooms/channel/heads`, body);
    const asked = textsOf(body.roomIds);
    // Older homeservers leave out whom they could not ask.
    if (!Array.isArray(reply.silent)) {
      const rooms = new Map(
        Object.entries(fieldsOf(reply.heads)).map(([id, head]) => [id, markFrom([head])]),
      );
      return { rooms, silent: new Set(asked.filter((id) => !rooms.has(id))) };
    }
    const rooms = Object.entries(fieldsOf(reply.rooms)).map(([id, mark]) => [id, markFrom(mark)] as const);
    return { rooms: new Map(rooms), silent: new Set(textsOf(reply.silent)) };
  }

  async function look(): Promise<void> {
    due = null;
    const all = await ask({ roomIds: [], all: true });
    const known = c.roomMarks ? [...c.roomMarks.keys()] : heardOf();
    // A homeserver that was restored has forgotten some.
    const rest = await c.rooms.marksOf(known.filter((id) => !all.rooms.has(id) && !all.silent.has(id)));
    const rooms = new Map([...all.rooms, ...rest.rooms]);
    const silent = new Set([...all.silent, ...rest.silent]);
    const isIn = (id: string): boolean => rooms.has(id) || silent.has(id);
    if (c.roomMarks) for (const id of known) if (!isIn(id)) c.delivery.emit({ kind: 'kicked', roomId: id });
    c.roomMarks ??= new Map(known.filter(isIn).map((id) => [id, rooms.get(id) ?? UNKNOWN]));
    for (const [id, mark] of rooms) {
      if (c.link.isStopped) return;
      await show(id, mark).catch((error: unknown) => {
        silent.add(id);
        c._log(`[rooms] ${id}: ${errorMessage(error)}`);
      });
    }
    if (silent.size > 0) again.later();
    else again.reset();
  }
  const compare = joinedAfresh(() => look().catch(() => again.later()));

  return {
    async marksOf(roomIds) {
      const rooms = new Map<string, RoomMark>();
      const silent = new Set<string>();
      for (let n = 0; n < roomIds.length; n += ASKED_AT_ONCE) {
        const part = roomIds.slice(n, n + ASKED_AT_ONCE);
        const found = await ask({ roomIds: part }).catch(() => ({ rooms: [], silent: part }));
        for (const [id, mark] of found.rooms) rooms.set(id, mark);
        for (const id of found.silent) silent.add(id);
      }
      return { rooms, silent };
    },

    lookForNews(ms) {
      const at = performance.now() + ms;
      if (due && due.at <= at) return;
      due?.timer.stop();
      due = { at, timer: after(ms, () => (c.link.isStopped ? undefined : compare())) };
    },

    showPost(event) {
      const { roomId, rseq } = event;
      const applied = emitOnce(event);
      if (!roomId || !rseq) return;
      noteUnread(roomId, event);
      follow(roomId, rseq, applied);
    },

    showEdit: (event) => void emitOnce({ ...event, kind: 'edit' } as ClientEvent),
    noteOwnPost: (roomId, rseq) => follow(roomId, numberOr(rseq, 0)),

    noteJoined({ id, headR }, applied) {
      const roomId = nonEmpty(id);
      if (!roomId) return;
      left.delete(roomId);
      const mark = { ...UNKNOWN, head: numberOr(headR, UNKNOWN.head) };
      told.set(roomId, mark);
      const stored = () => {
        if (c.roomMarks && !c.roomMarks.has(roomId)) c.roomMarks.set(roomId, mark);
        told.delete(roomId);
      };
      c.delivery.track({ p: applied, stored });
    },

    async leaving(roomId, request) {
      left.add(roomId);
      try {
        const reply = await request();
        forget(roomId);
        return reply;
      } catch (error) {
        left.delete(roomId);
        throw error;
      }
    },

    isOwnLeaving: ({ kind, roomId }) => kind === 'kicked' && left.has(roomId ?? ''),

    noteMembership(event, applied) {
      if (event.kind === 'invited') c.rooms.noteJoined(event.room, applied);
      else if (event.kind === 'kicked') forget(event.roomId ?? '', applied);
    },
  };
}
