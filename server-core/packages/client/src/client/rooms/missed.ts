/**
 * Finds out after each connect what the user's rooms did meanwhile, and gives the host the events that it would have had:
 * one comparison for all rooms, then a look at those that have changed.
 */
import { BoundedMap, DAY_MS, errorMessage, inChunks, inParallel, joinedAfresh } from '@tarvesk/basics';
import { CLIENT, type Fields, fieldsOf, listOf, nonEmpty, numberOr, textsOf } from '@tarvesk/wire';
import { after, retries, type Timer } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { isKeyMissing } from './journal/open.ts';
import { roomOfKey } from './keys/circle.ts';

/** `form`: the time of the last edit, 0 for a post as it was written, and below that an error. */
type ToldPost = readonly [rseq: number, form: number];

/** What the host has of a room: its posts up to `head`, and the room and its edits as they were at these times. */
export interface RoomMark {
  /**
   * Below 0 where the user has only just come: what was written before, the host reads as it likes. With a `changedAt` it
   * is not known yet: the host has what was written until then.
   */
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

export interface RoomMarks {
  /** The user is in none but these. */
  readonly rooms: ReadonlyMap<string, RoomMark>;
  /** Nobody could say. */
  readonly silent: ReadonlySet<string>;
}

export interface MissedNews {
  marksOf(roomIds: readonly string[]): Promise<RoomMarks>;
  lookForNews(ms: number): void;
  /** Another own device may have created or joined it. */
  lookForRoom(roomId: string): void;
  /** Until the rooms are compared, what comes behind a gap waits for what was missed. */
  connected(): void;
  /** A post or an edit for the host, which gets each once, by whatever road it comes. */
  showPost(event: ClientEvent): void;
  showEdit(event: ClientEvent): void;
  /** The host knows of it already. */
  noteOwn(roomId: string, post: Fields): void;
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
const ROOMS_AT_ONCE = 6;
const MAX_EDITED = 5000;
const EDITED_AT_ONCE = 30;
const MAX_TOLD = 500;
/** So long authors may edit. */
const EDITABLE_MS = 2 * DAY_MS;
/** A post that nobody could open for so long won't be opened. */
const UNREADABLE_MS = 7 * DAY_MS;
/** What a homeserver told of a gap may only be late. */
const GAP_MS = 30_000;
const SILENT_MS = 5000;
const LONGEST_PAUSE_MS = 600_000;
const REMEMBERED = 20_000;
/** What waits in the queues comes first: invitations among them. */
const CONNECTED_MS = 1000;

const FAILED = -1;
/** The key, or the author's homeserver, was missing. */
const UNREAD = -2;

/** An earlier version may have had no other news for so long. */
const QUIET_MS = 30 * DAY_MS;

const UNKNOWN: RoomMark = { head: -1, changedAt: 0, editedAt: 0, first: 0 };

/** A time that is still to come counts as now: what really changes until then would pass for known. */
const markFrom = (value: unknown, now: number): RoomMark => {
  const [head = 0, changedAt = 0, editedAt = 0, first = 0] = listOf(value).map((number) =>
    numberOr(number, 0),
  );
  return { head, changedAt: Math.min(changedAt, now), editedAt: Math.min(editedAt, now), first };
};

const isPruned = (known: RoomMark, now: RoomMark): boolean => known.changedAt > 0 && now.first > known.first;

const idOf = ({ msgId, rseq }: ClientEvent): string => String(msgId || rseq);

/** Moves the head on to the next gap, and forgets what it tells. */
function settled(mark: RoomMark): RoomMark {
  const { told, ...rest } = mark;
  const posts = Object.entries(told ?? {});
  const numbers = new Set(posts.map(([, [rseq]]) => rseq));
  let { head } = mark;
  while (head >= 0 && numbers.has(head + 1)) head++;
  const editableFrom = Math.max(0, mark.editedAt - EDITABLE_MS);
  const kept = posts.filter(([, [rseq, form]]) => rseq > head || form === UNREAD || form > editableFrom);
  return { ...rest, head, ...(kept.length > 0 && { told: Object.fromEntries(kept.slice(-MAX_TOLD)) }) };
}

export function missedNews(c: Client): MissedNews {
  /** Room and post to its form, which may not be stored yet. */
  const shown = new BoundedMap<string, number>({ max: REMEMBERED });
  /** Null once the rooms have been compared since the last connect. */
  let held: Map<string, (() => void)[]> | null = null;
  /** Rooms of which the host has heard, and may not have stored that yet. */
  const told = new Map<string, RoomMark>();
  const left = new Set<string>();
  /** Room to the last number without a gap before it, which may not be stored yet. */
  const reached = new Map<string, number>();
  let due: { readonly at: number; readonly timer: Timer } | null = null;
  /** Where an earlier version has stopped reading the feed. */
  let stoppedAt: number | undefined;
  const again = retries(SILENT_MS, LONGEST_PAUSE_MS, () => compare());

  function setMark(roomId: string, mark: RoomMark | undefined): () => void {
    const before = c.roomMarks?.get(roomId);
    if (mark) c.roomMarks?.set(roomId, mark);
    else c.roomMarks?.delete(roomId);
    return () => void (before ? c.roomMarks?.set(roomId, before) : c.roomMarks?.delete(roomId));
  }

  /** The mark moves once the host has stored what it stands for. */
  function update(roomId: string, change: (mark: RoomMark) => Partial<RoomMark>, applied?: unknown): void {
    const stored = () => {
      const mark = c.roomMarks?.get(roomId);
      return mark && setMark(roomId, settled({ ...mark, ...change(mark) }));
    };
    c.delivery.track({ p: applied, stored });
  }

  const headOf = (roomId: string): number =>
    Math.max(reached.get(roomId) ?? 0, c.roomMarks?.get(roomId)?.head ?? 0);

  function moveTo(roomId: string, rseq: number): void {
    reached.set(roomId, rseq);
    update(roomId, ({ head }) => ({ head: Math.max(head, rseq) }));
  }

  function note(event: ClientEvent, form: number, applied?: unknown): void {
    const { rseq = 0 } = event;
    const roomId = event.roomId || '';
    shown.set(`${roomId} ${idOf(event)}`, form);
    update(roomId, ({ told }) => ({ told: { ...told, [idOf(event)]: [rseq, form] } }), applied);
  }

  function follow(roomId: string, rseq: number): void {
    const last = headOf(roomId);
    if (rseq === last + 1) reached.set(roomId, rseq);
    else if (rseq > last) c.rooms.lookForNews(GAP_MS);
  }

  const isWaiting = (event: ClientEvent): boolean => isKeyMissing(event) || event._ek === true;

  function formOf(event: ClientEvent): number {
    if (!event.error) return event.editedAt ?? 0;
    return isWaiting(event) && (event.at ?? 0) > c.nowMs() - UNREADABLE_MS ? UNREAD : FAILED;
  }

  const toldForm = (roomId: string, id: string): number | undefined =>
    shown.get(`${roomId} ${id}`) ?? c.roomMarks?.get(roomId)?.told?.[id]?.[1];

  /** The host gets each form of a post once, and none after a later one. `isThere`: it has the post in some form. */
  function tell(event: ClientEvent, isThere = false): void {
    const known = toldForm(event.roomId || '', idOf(event)) ?? (isThere ? 0 : undefined);
    const form = formOf(event);
    if (known !== undefined && (form <= known || isWaiting(event))) {
      // An edit that can't be read yet, or a post that never will be.
      if (isWaiting(event) && form !== known) note(event, form);
      return;
    }
    const isEdit = known !== undefined && known >= 0;
    note(event, form, c.delivery.emit(isEdit ? ({ ...event, kind: 'edit' } as ClientEvent) : event));
  }

  function inOrder(roomId: string, rseq: number, show: () => void): void {
    if (held && rseq > headOf(roomId) + 1) held.set(roomId, [...(held.get(roomId) ?? []), show]);
    else show();
  }

  function release(roomId: string): void {
    const waiting = held?.get(roomId) ?? [];
    held?.delete(roomId);
    for (const show of waiting) show();
  }

  const isOwn = (post: ClientEvent): boolean => ('author' in post ? post.author : post.from) === c.userId;

  /** Own posts come as copies from the device that wrote them, and their edits not always. */
  function showMissed(post: ClientEvent): void {
    if (post._ignore) return;
    if (!isOwn(post)) tell({ ...post, _catchup: true });
    else if (post.editedAt) tell(post, true);
  }

  async function readPosts(roomId: string, from: number): Promise<void> {
    for (let afterR = from; ; ) {
      const { posts, more, headR } = await c.getJournal(roomId, { afterR, limit: PAGE });
      for (const post of posts) showMissed(post);
      const last = posts.at(-1)?.rseq ?? afterR;
      const isEnd = !more || last <= afterR;
      moveTo(roomId, isEnd ? Math.max(last, headR) : last);
      if (isEnd) return;
      afterR = last;
    }
  }

  /** What came while the user had muted its section lies before the mark. */
  async function readUnmuted(roomId: string, sec: string, from: number, head: number): Promise<void> {
    for (let afterR = from; afterR < head; ) {
      const { posts, more } = await c.getJournal(roomId, { afterR, limit: PAGE });
      for (const post of posts) if (post.sec === sec) showMissed(post);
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
      if (!editedAt || rseq <= read || rseq > head || (toldForm(roomId, String(msgId)) ?? 0) >= editedAt)
        continue;
      const { posts } = await c.getJournal(roomId, { afterR: rseq - 1, limit: EDITED_AT_ONCE });
      for (const post of posts) if (post.editedAt && (post.rseq ?? 0) <= head) c.rooms.showEdit(post);
      read = posts.at(-1)?.rseq ?? rseq;
    }
  }

  async function readUnread(roomId: string, told: RoomMark['told'] = {}): Promise<void> {
    for (const [id, [rseq, form]] of Object.entries(told)) {
      if (form !== UNREAD) continue;
      const post = await readOne(roomId, rseq);
      if (post && !post._ignore) showMissed(post);
      else update(roomId, (mark) => ({ told: { ...mark.told, [id]: [rseq, 0] } }));
    }
  }

  /** The last post that the host of an earlier version can have had. */
  async function findHead(roomId: string, { head }: RoomMark, until: number): Promise<number> {
    for (let beforeR = head + 1; beforeR > 1; ) {
      const { posts, more } = await c.getJournal(roomId, { beforeR, limit: PAGE });
      const last = posts.findLast(({ at }) => (at ?? 0) <= until);
      if (last || !more) return last?.rseq ?? 0;
      beforeR = Math.min(posts[0]?.rseq ?? 0, beforeR - 1);
    }
    return 0;
  }

  async function catchUp(roomId: string, mark: RoomMark, now: RoomMark): Promise<void> {
    let known = mark;
    // The homeserver was restored, or once told a number that was too high: what it wrote since may lie below the mark.
    if (now.head < mark.head) {
      known = { ...mark, head: Math.max(0, now.head - PAGE), told: {} };
      const { head } = known;
      reached.delete(roomId);
      update(roomId, () => ({ head, told: {} }));
    } else if (mark.head < 0 && mark.changedAt > 0) {
      const head = await findHead(roomId, now, mark.changedAt);
      known = { ...mark, head };
      moveTo(roomId, head);
    }
    const { head, changedAt, editedAt, told } = known;
    const muted = now.changedAt === changedAt ? known.muted : await takeView(roomId, known);
    if (head >= 0) {
      if (now.editedAt !== editedAt) await readEdits(roomId, known);
      if (now.head > head) await readPosts(roomId, head);
      await readUnread(roomId, told);
    }
    const hasLess = isPruned(known, now);
    if (hasLess)
      c.delivery.emit({ kind: 'room-pruned', roomId, upTo: now.first - 1, before: 0, msgIds: null });
    if (head < 0 || hasLess || now.changedAt !== changedAt || now.editedAt !== editedAt)
      update(roomId, (mark) => ({
        ...now,
        ...(muted && { muted }),
        head: head < 0 ? now.head : mark.head,
      }));
  }

  async function show(roomId: string, now: RoomMark): Promise<void> {
    const known = c.roomMarks?.get(roomId) ?? told.get(roomId);
    if (known) return catchUp(roomId, known, now);
    const room = { ...(await c.getRoom(roomId)), headR: now.head };
    c.delivery.emit({ kind: 'invited', room, _catchup: true });
    update(roomId, () => now);
  }

  /** The state of an earlier version has no marks: its host has read the rooms by itself, until it stopped. */
  function heardOf(): string[] {
    const keyRooms = c.rooms.keys.names().map(roomOfKey);
    return [...new Set([...c._groups, ...c._privateChannels, ...keyRooms])];
  }

  /** When that was, at the latest message that it has stored. */
  async function firstMark(): Promise<RoomMark> {
    const { rows } = await c.getHistoryPage({ before: (stoppedAt ?? 0) + 1, limit: 1 });
    const at = rows.at(-1)?.at;
    if (!at) return UNKNOWN;
    const until = Math.max(at, c.nowMs() - QUIET_MS);
    return { head: -1, changedAt: until, editedAt: until, first: 1 };
  }

  function forget(roomId: string, applied?: unknown): void {
    told.delete(roomId);
    reached.delete(roomId);
    c.delivery.track({ p: applied, stored: () => setMark(roomId, undefined) });
  }

  async function ask(body: Fields): Promise<RoomMarks> {
    const reply = await c._post(`${CLIENT}rooms/channel/heads`, body);
    const asked = textsOf(body.roomIds);
    // Older homeservers leave out whom they could not ask.
    if (!Array.isArray(reply.silent)) {
      const rooms = new Map(
        Object.entries(fieldsOf(reply.heads)).map(([id, head]) => [id, markFrom([head], c.nowMs())]),
      );
      return { rooms, silent: new Set(asked.filter((id) => !rooms.has(id))) };
    }
    const rooms = Object.entries(fieldsOf(reply.rooms)).map(
      ([id, mark]) => [id, markFrom(mark, c.nowMs())] as const,
    );
    return { rooms: new Map(rooms), silent: new Set(textsOf(reply.silent)) };
  }

  async function look(): Promise<void> {
    const all = await ask({ roomIds: [], all: true });
    const known = c.roomMarks ? [...c.roomMarks.keys()] : heardOf();
    // What has the host delete is asked twice. A homeserver that was restored has forgotten some rooms, too.
    const isLess = (id: string): boolean => {
      const now = all.rooms.get(id);
      return !now || isPruned(c.roomMarks?.get(id) ?? UNKNOWN, now);
    };
    const less = known.filter((id) => isLess(id) && !all.silent.has(id));
    const { rooms: second, silent: still } = await c.rooms.marksOf(less);
    const rooms = new Map(all.rooms);
    for (const id of less) {
      const mark = second.get(id);
      if (mark) rooms.set(id, { ...mark, first: Math.min(mark.first, rooms.get(id)?.first ?? mark.first) });
      else rooms.delete(id);
    }
    const silent = new Set([...all.silent, ...still]);
    const isIn = (id: string): boolean => rooms.has(id) || silent.has(id);
    if (c.roomMarks) for (const id of known) if (!isIn(id)) c.delivery.emit({ kind: 'kicked', roomId: id });
    if (!c.roomMarks) {
      const mark = await firstMark();
      c.roomMarks = new Map(known.filter(isIn).map((id) => [id, mark]));
    }
    // The author of one room's posts may be silent: the others don't wait for him.
    await inParallel([...rooms], ROOMS_AT_ONCE, async ([id, mark]) => {
      if (c.link.connection.isOver) return;
      await show(id, mark).catch((error: unknown) => {
        silent.add(id);
        c._log(`[rooms] ${id}: ${errorMessage(error)}`);
      });
      release(id);
    });
    if (silent.size > 0) again.later();
    else again.reset();
  }
  const compare = joinedAfresh(() =>
    look()
      .catch(() => again.later())
      .finally(() => {
        for (const roomId of held?.keys() ?? []) release(roomId);
        held = null;
      }),
  );

  return {
    async marksOf(roomIds) {
      const rooms = new Map<string, RoomMark>();
      const silent = new Set<string>();
      for (const part of inChunks(roomIds, ASKED_AT_ONCE)) {
        const found = await ask({ roomIds: part }).catch(() => ({ rooms: [], silent: part }));
        for (const [id, mark] of found.rooms) rooms.set(id, mark);
        for (const id of found.silent) silent.add(id);
      }
      return { rooms, silent };
    },

    lookForNews(ms) {
      if (!c.roomMarks) stoppedAt ??= c.ackSeq ?? c.cursor;
      const at = performance.now() + ms;
      if (due && due.at <= at) return;
      due?.timer.stop();
      const look = () => {
        due = null;
        return c.link.connection.isOver ? undefined : compare();
      };
      due = { at, timer: after(ms, look) };
    },

    lookForRoom(roomId) {
      if (!c.roomMarks?.has(roomId) && !told.has(roomId)) c.rooms.lookForNews(CONNECTED_MS);
    },

    connected() {
      held ??= new Map();
      c.rooms.lookForNews(CONNECTED_MS);
    },

    showPost(event) {
      const { rseq = 0 } = event;
      const roomId = event.roomId || '';
      inOrder(roomId, rseq, () => {
        tell(event);
        if (rseq) follow(roomId, rseq);
      });
    },

    showEdit(event) {
      const { rseq = 0 } = event;
      const roomId = event.roomId || '';
      inOrder(roomId, rseq, () => {
        const { head = -1 } = c.roomMarks?.get(roomId) ?? {};
        // The first that the host sees of a post may be its new form.
        tell(event, isOwn(event) || head < 0 || rseq <= headOf(roomId));
      });
    },

    noteOwn(roomId, { msgId, rseq, editedAt }) {
      const number = numberOr(rseq, 0);
      note({ kind: 'text', roomId, msgId, rseq: number } as ClientEvent, numberOr(editedAt, 0));
      if (number) follow(roomId, number);
    },

    noteJoined({ id, headR }, applied) {
      const roomId = nonEmpty(id);
      if (!roomId) return;
      left.delete(roomId);
      const mark = { ...UNKNOWN, head: numberOr(headR, UNKNOWN.head) };
      told.set(roomId, mark);
      const stored = () => {
        told.delete(roomId);
        return c.roomMarks?.has(roomId) ? undefined : setMark(roomId, mark);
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
