/** Reads a room's journal in pages: by server position, or by the room's own numbers, which have no holes. */
import { nextTurn } from '@tarvesk/crypto';
import { type Fields, isFields, listOf, nonEmpty, numberOr } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { ClientEvent } from '../../types/events.ts';
import { isKeyMissing } from './open.ts';

const USUAL_PAGE = 150;
const MAX_PAGE = 1000;
const USUAL_NUMBERS = 2000;
const MAX_NUMBERS = 5000;
/** After so many rows the host's screen gets a turn. */
const ROWS_PER_TURN = 50;

/** A whole number; 0 for anything that is no number. */
const whole = (value: unknown): number => {
  const number = Math.floor(Number(value));
  return Number.isFinite(number) ? number : 0;
};

export const positionOf = (value: unknown): number => Math.max(0, whole(value));

export const limitOf = (value: unknown, usual: number, max: number): number =>
  Math.min(max, Math.max(1, whole(value) || usual));

export async function openPage<Opened>(
  rows: readonly Fields[],
  open: (row: Fields) => Promise<Opened>,
): Promise<Opened[]> {
  const opened: Opened[] = [];
  for (const row of rows) {
    opened.push(await open(row));
    if (opened.length % ROWS_PER_TURN === 0) await nextTurn();
  }
  return opened;
}

/** Opened posts in the order of the journal. */
export type PostList = ClientEvent[] & {
  more?: boolean;
  /** The position from which the next newer page goes on. */
  next?: number;
  /** The position from which the next older page goes on. */
  prev?: number;
  /** The homeserver is too old to give pages backwards. */
  legacy?: true;
};

interface JournalBounds {
  readonly more: boolean;
  readonly headR: number;
  /** The number of the oldest post that this reader can still get. */
  readonly minR: number;
  /** The homeserver does not number posts. */
  readonly legacy?: true;
}

export type JournalPage = JournalBounds & { readonly posts: ClientEvent[] };
export type JournalNumbers = JournalBounds & {
  readonly items: {
    rseq: number;
    msgId: string | null;
    del: boolean;
    hidden: boolean;
    /** If the host holds an older form than this, it has to read the post anew. */
    editedAt?: number;
    /** When the post was moved to another section. */
    movedAt?: number;
  }[];
};

export interface JournalPageMembers {
  getChannelHistory(roomId: string, since?: number, options?: { limit?: number }): Promise<PostList>;
  /** The page that ends before this position; 0: the newest. */
  getChannelHistoryBefore(roomId: string, before?: number, limit?: number): Promise<PostList>;
  /** Reads posts after a number, or before one (0: the newest). Deleted and hidden posts keep their places. */
  getJournal(
    roomId: string,
    options?: { afterR?: number | null; beforeR?: number; limit?: number },
  ): Promise<JournalPage>;
  /**
   * The numbers of the journal without the posts, for a host to compare with what it holds. `sinceAt`: only posts that were written
   * since. `changedSince`: only posts that were edited or moved since; older homeservers pass over it.
   */
  getJournalIds(
    roomId: string,
    options?: { afterR?: number; limit?: number; sinceAt?: number; changedSince?: number },
  ): Promise<JournalNumbers>;
  /** The last number of each room that the user is in; null when nobody could say: ask again later. */
  journalHeads(roomIds: readonly string[]): Promise<Record<string, number | null>>;
}

/** A homeserver's answer. `isGone` tells which of its posts were deleted while it was on its way. */
type JournalReply = Fields & { readonly isGone?: (msgId: unknown) => boolean };

export interface JournalPages {
  openPage(roomId: string, page: JournalReply): Promise<PostList>;
}

const LEGACY = { legacy: true, more: false, headR: 0, minR: 0 } as const;

const boundsOf = ({ more, headR, minR }: Fields): JournalBounds => ({
  more: Boolean(more),
  headR: numberOr(headR, 0),
  minR: numberOr(minR, 0),
});

export function journalPages(c: Client): JournalPageMembers & { rooms: JournalPages } {
  async function ask(roomId: string, query: Fields): Promise<JournalReply> {
    const isGone = c.delivery.deleted.watch(roomId);
    return { ...(await c.rooms.get('channel/history', { roomId, ...query })), isGone };
  }

  return {
    async getChannelHistory(roomId, since = 0, { limit = 0 } = {}) {
      const count = positionOf(limit);
      const page = await ask(roomId, { since: positionOf(since), ...(count > 0 && { limit: count }) });
      return c.rooms.openPage(roomId, page);
    },

    async getChannelHistoryBefore(roomId, before = 0, limit = USUAL_PAGE) {
      const from = positionOf(before);
      const page = await ask(roomId, { before: from, limit: limitOf(limit, USUAL_PAGE, MAX_PAGE) });
      if (!page.back) {
        const all: PostList = from > 0 ? [] : await c.getChannelHistory(roomId, 0);
        return Object.assign(all, { more: false, prev: 0, legacy: true as const });
      }
      const posts = await c.rooms.openPage(roomId, page);
      return Object.assign(posts, { more: Boolean(page.more), prev: numberOr(page.prev, 0) });
    },

    async getJournal(roomId, { afterR = null, beforeR = 0, limit = USUAL_PAGE } = {}) {
      const range = afterR === null ? { beforeR: positionOf(beforeR) } : { afterR: positionOf(afterR) };
      const page = await ask(roomId, { r: 1, ...range, limit: limitOf(limit, USUAL_PAGE, MAX_PAGE) });
      if (!page.r) return { ...LEGACY, posts: [] };
      return {
        posts: await c.rooms.openPage(roomId, { posts: page.posts, isGone: page.isGone }),
        ...boundsOf(page),
      };
    },

    async getJournalIds(roomId, { afterR = 0, limit = USUAL_NUMBERS, sinceAt = 0, changedSince = 0 } = {}) {
      const [at, changedAt] = [positionOf(sinceAt), positionOf(changedSince)];
      const page = await ask(roomId, {
        r: 1,
        ids: 1,
        afterR: positionOf(afterR),
        limit: limitOf(limit, USUAL_NUMBERS, MAX_NUMBERS),
        ...(at > 0 && { sinceAt: at }),
        ...(changedAt > 0 && { changedSince: changedAt }),
      });
      if (!page.r || !Array.isArray(page.ids)) return { ...LEGACY, items: [] };
      const items = page.ids.filter(isFields).map(({ r, id, d, h, e, m }) => ({
        rseq: numberOr(r, 0),
        msgId: nonEmpty(id),
        del: Boolean(d),
        hidden: Boolean(h),
        ...(numberOr(e, 0) && { editedAt: numberOr(e, 0) }),
        ...(numberOr(m, 0) && { movedAt: numberOr(m, 0) }),
      }));
      return { items, ...boundsOf(page) };
    },

    async journalHeads(roomIds) {
      const { rooms, silent } = await c.rooms.marksAtHome(roomIds);
      const heads = Array.from(rooms, ([id, { head }]) => [id, head] as const);
      return Object.fromEntries([...heads, ...Array.from(silent, (id) => [id, null] as const)]);
    },

    rooms: {
      async openPage(roomId, { posts, more, next, isGone = () => false }) {
        const rows = listOf(posts).filter(isFields);
        await c.rooms.loadKeysFor(roomId, rows);
        const opened: PostList = await openPage(rows, (post) => c.rooms.openPost(roomId, post));
        for (const [n, { msgId }] of opened.entries()) {
          if (isGone(msgId)) opened[n] = await c.rooms.openPost(roomId, { ...rows[n], del: 1 });
        }
        if (opened.some(isKeyMissing)) void c.requestChannelKeys(roomId);
        if (more) opened.more = true;
        const position = numberOr(next, null);
        if (position !== null) opened.next = position;
        return opened;
      },
    },
  };
}
