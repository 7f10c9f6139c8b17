/**
 * Finds out after each connect what the user's rooms did meanwhile, and gives the host the events that it would have had:
 * one comparison for all rooms, then a look at those that have changed.
 */
import {
  createTurns,
  DAY_MS,
  errorMessage,
  inChunks,
  inParallel,
  joinedAfresh,
  senderOf,
} from '@tarvesk/basics';
import { type Fields, fieldsOf, homeOf, textsOf } from '@tarvesk/wire';
import { mayRun } from '../../../util/throttle.ts';
import type { Timer } from '../../../util/timers.ts';
import type { Connection } from '../../realtime/connection.ts';
import type { Client } from '../../types/client.ts';
import { roomOfKey } from '../keys/circle.ts';
import { catchingUp } from './catch-up.ts';
import { hasLess, markFrom, markUntil, type RoomMark } from './marks.ts';

export interface RoomMarks {
  /** The user is in none but these. */
  readonly rooms: ReadonlyMap<string, RoomMark>;
  /** Nobody could say. */
  readonly silent: ReadonlySet<string>;
}

export interface RoomComparison {
  /** As the rooms' homeservers describe them. */
  marksAtHome(roomIds: readonly string[]): Promise<RoomMarks>;
  /** In all rooms, or only in one that has a gap. */
  lookForNews(ms: number, roomId?: string): void;
  /** Nobody tells of posts while the live link is down, as long as some proxy lets none through. */
  lookWithoutLink(): void;
  /** Somebody didn't answer: after a while, and a longer one each time. */
  lookAgain(): void;
  connected(): void;
}

/** Older homeservers answer for no more rooms that live elsewhere. */
const ASKED_AT_ONCE = 100;
const ROOMS_AT_ONCE = 6;
/** Whoever needs longer goes on beside the next ones: six without an end of posts would keep all others out. */
const PLACE_MS = 10_000;
const SILENT_MS = 5000;
const LONGEST_PAUSE_MS = 600_000;
const WITHOUT_LINK_MS = 15_000;
/** An earlier version may have had no other news for so long. */
const QUIET_MS = 30 * DAY_MS;

export function roomComparison(c: Client): RoomComparison {
  /** Where an earlier version has stopped reading the feed. */
  let stoppedAt: number | undefined;

  /** The state of an earlier version has no marks: its host has read the rooms by itself, until it stopped. */
  const heardOf = (): string[] => [
    ...new Set([...c._groups, ...c._privateChannels, ...c.rooms.keys.names().map(roomOfKey)]),
  ];

  /** When that was, at the latest message that it has stored. */
  async function firstMark(): Promise<RoomMark> {
    const { rows } = await c.getHistoryPage({ before: (stoppedAt ?? 0) + 1, limit: 1 });
    const now = c.nowMs();
    return markUntil(Math.max(rows.at(-1)?.at || now, now - QUIET_MS));
  }

  async function ask(body: Fields): Promise<RoomMarks> {
    const reply = await c.rooms.post('channel/heads', body);
    const marks = (rooms: unknown, listed: (mark: unknown) => unknown = (mark) => mark) =>
      new Map(Object.entries(fieldsOf(rooms)).map(([id, mark]) => [id, markFrom(listed(mark), c.nowMs())]));
    if (Array.isArray(reply.silent))
      return { rooms: marks(reply.rooms), silent: new Set(textsOf(reply.silent)) };
    // Older homeservers leave out whom they could not ask.
    const rooms = marks(reply.heads, (head) => [head]);
    return { rooms, silent: new Set(textsOf(body.roomIds).filter((id) => !rooms.has(id))) };
  }

  /** What has the host delete is asked twice. A homeserver that was restored has forgotten some rooms, too. */
  async function askAll(known: readonly string[]): Promise<RoomMarks> {
    const all = await ask({ roomIds: [], all: true });
    const isLess = (id: string): boolean => {
      const [mark, now] = [c.rooms.marks.of(id), all.rooms.get(id)];
      return !mark || !now || hasLess(mark, now);
    };
    const less = known.filter((id) => isLess(id) && !all.silent.has(id));
    const second = await c.rooms.marksAtHome(less);
    const rooms = new Map(all.rooms);
    for (const id of less) {
      const mark = second.rooms.get(id);
      if (mark) rooms.set(id, { ...mark, first: Math.min(mark.first, rooms.get(id)?.first ?? mark.first) });
      else rooms.delete(id);
    }
    return { rooms, silent: new Set([...all.silent, ...second.silent]) };
  }

  /** On a bad line it needs longer than any of the connections stands. */
  function newSearch(visit: Connection) {
    const catchUp = catchingUp(c, visit);
    /** A slow line carries few answers at once. Whoever has many names gets one place of them. */
    const inTurn = createTurns({ places: ROOMS_AT_ONCE, isLong: true });
    /** Homeservers whose rooms are being shown, and whether a later comparison has passed them over. */
    const busy = new Map<string, boolean>();
    let due: { readonly at: number; readonly timer: Timer } | null = null;
    /** Null: all rooms. */
    let wanted: Set<string> | null = new Set();
    let pauseMs = SILENT_MS;
    let isOwed = false;
    const lookedAt = new Map<string, number>();

    async function show(roomId: string, known: RoomMark | undefined, now: RoomMark): Promise<void> {
      if (known) return catchUp(roomId, known, now);
      // Joined while the homeservers answered, perhaps by an invitation that had waited for long.
      if (c.rooms.marks.of(roomId)) return soon(0, roomId);
      const room = { ...(await c.getRoom(roomId)), headR: now.head };
      if (visit.isOver) return;
      c.delivery.emit({ kind: 'invited', room, _catchup: true });
      c.rooms.marks.change(roomId, () => now);
    }

    /** None where no others could hold them up. */
    function roomsHere(): string[] {
      const ids = c.roomMarks ? [...c.rooms.marks.all().keys()] : [];
      const here = ids.filter((id) => homeOf(id) === homeOf(c.userId));
      return here.length < ids.length ? here : [];
    }

    /** One that is slow, or has no end of posts, holds up no room of another, nor the next comparison. */
    async function showHome(home: string, showAll: () => Promise<unknown>): Promise<void> {
      const isBusy = busy.has(home);
      busy.set(home, isBusy);
      if (isBusy) return;
      await inTurn(senderOf(home), () => {
        const shown = showAll()
          .catch(owe)
          .then(() => {
            if (busy.get(home)) soon(0);
            busy.delete(home);
          });
        return Promise.race([shown, new Promise<void>((resolve) => visit.after(PLACE_MS, resolve))]);
      });
    }

    /** `shown`: once all was that it has found, but for what takes long. */
    async function look(gaps: ReadonlySet<string> | null): Promise<{ shown?: Promise<unknown> }> {
      const { connection } = c.link;
      // As it is now: what comes live until they have answered is no sign that a homeserver was restored.
      const marks = c.rooms.marks.all();
      const known = gaps ? [] : c.roomMarks ? [...marks.keys()] : heardOf();
      const { rooms, silent } = await (gaps ? c.rooms.marksAtHome([...gaps]) : askAll(known));
      // Whether something is gone takes two answers.
      if (gaps && rooms.size + silent.size < gaps.size) soon(SILENT_MS);
      const first = c.roomMarks ? null : await firstMark();
      if (visit.isOver) return {};
      const isIn = (id: string): boolean => rooms.has(id) || silent.has(id);
      if (first) {
        for (const id of known) if (isIn(id) && !marks.has(id)) marks.set(id, first);
        c.roomMarks = new Map(marks);
      } else for (const id of known) if (!isIn(id)) c.delivery.emit({ kind: 'kicked', roomId: id });
      if (silent.size > 0) owe();
      // What waits since a later connect comes after what was missed until then.
      if (!gaps && connection === c.link.connection) c.rooms.letGoAllBut(rooms.keys());
      async function showOne(id: string): Promise<void> {
        const [before, mark] = [marks.get(id), rooms.get(id)];
        if (visit.isOver || !mark) return;
        const now = gaps ? { ...mark, first: before?.first ?? 0 } : mark;
        await show(id, before, now).catch((error: unknown) => {
          if (visit.isOver) return;
          owe();
          // After a pause, though others have passed it over: where all fail they would call each other without an end.
          busy.set(homeOf(id), false);
          c._log(`[rooms] ${id}: ${errorMessage(error)}`);
        });
        if (!visit.isOver) c.rooms.letGo(id);
      }
      // Strangers put the user into thousands of groups: those that he has been in for longer come first.
      const oldestFirst = [...new Set([...marks.keys(), ...rooms.keys()])].filter((id) => rooms.has(id));
      const homes = [...Map.groupBy(oldestFirst, homeOf)];
      const ofEach = Math.ceil(ROOMS_AT_ONCE / homes.length);
      const all = homes.map(([home, ids]) => showHome(home, () => inParallel(ids, ofEach, showOne)));
      return { shown: Promise.all(all) };
    }

    const compare = joinedAfresh(async () => {
      // Without a host that takes it, what is read would be shown to nobody.
      if (!c.link.onEvent) return;
      const { connection } = c.link;
      const gaps = c.roomMarks && wanted;
      if (!gaps) {
        pauseMs = isOwed ? Math.min(2 * pauseMs, LONGEST_PAUSE_MS) : SILENT_MS;
        isOwed = false;
      }
      wanted = new Set();
      // The answer for all rooms waits for silent homeservers.
      const here = gaps ? [] : roomsHere();
      if (here.length > 0)
        await look(new Set(here))
          .then(({ shown }) => shown)
          .catch(() => {});
      await look(gaps).catch(() => {
        owe();
        if (!gaps && connection === c.link.connection) c.rooms.letGoAllBut([]);
      });
    });

    function soon(ms: number, roomId?: string): void {
      if (roomId === undefined) wanted = null;
      else wanted?.add(roomId);
      const at = performance.now() + ms;
      if (due && due.at <= at) return;
      due?.timer.stop();
      const run = () => {
        due = null;
        return compare();
      };
      due = { at, timer: visit.after(ms, run) };
    }

    /** Also while others are still being read. */
    function owe(): void {
      isOwed = true;
      soon(pauseMs);
    }

    return {
      soon,
      again: owe,
      connected() {
        pauseMs = SILENT_MS;
        isOwed = false;
        // The app may be woken for a moment only.
        soon(0);
      },
      withoutLink: () => mayRun(lookedAt, '', WITHOUT_LINK_MS) && soon(0),
    };
  }

  function search() {
    if (!c.roomMarks) stoppedAt ??= c.ackSeq ?? c.cursor;
    return c.link.visit.own(newSearch);
  }

  return {
    async marksAtHome(roomIds) {
      const rooms = new Map<string, RoomMark>();
      const silent = new Set<string>();
      // Each answer waits for silent homeservers.
      await inParallel([...inChunks(roomIds, ASKED_AT_ONCE)], ROOMS_AT_ONCE, async (part) => {
        const found = await ask({ roomIds: part }).catch(() => ({ rooms: [], silent: part }));
        for (const [id, mark] of found.rooms) rooms.set(id, mark);
        for (const id of found.silent) silent.add(id);
      });
      return { rooms, silent };
    },

    lookForNews: (ms, roomId) => search().soon(ms, roomId),
    lookWithoutLink: () => search().withoutLink(),
    lookAgain: () => search().again(),

    connected() {
      c.rooms.holdBack();
      search().connected();
    },
  };
}
