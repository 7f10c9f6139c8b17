/** Reads a room's journal in pages, and removes posts that have outlived their time. */

import type { Row } from '@tarvesk/platform';
import { num, readList, type StoreCore } from '../database/core.ts';
import { firstSince } from '../database/first-since.ts';
import { bytesOf, readWithin } from '../database/limits.ts';
import { POST_HEAD } from '../database/record-fields.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { authorOf, type ChannelPost, type RemovedPost, readPost } from './channel-post.ts';
import { firstNumber, outlivedKey } from './journal.ts';

/** The part of a journal to read. All values are whole numbers from 0 on. */
interface JournalPage {
  /** If this is given, even as 0, the page has the posts after this number, the oldest first. */
  afterR?: number;
  /** Without `afterR` the page has the posts before this number, the newest first. 0 means the end of the journal. */
  beforeR?: number;
  /** Only posts after this position: a member may not see what was written before. */
  floorSeq?: number;
  limit?: number;
  sinceAt?: number;
  /** Only posts that were edited or moved after this time. */
  changedSince?: number;
  /** The page ends when its posts have this size. It has one post at least. */
  maxBytes?: number;
}

/** A post without its text. */
interface PostNumber {
  rseq: number;
  seq: number;
  at: number;
  msgId?: string;
  del?: 1;
  sec?: string;
  editedAt?: number;
  movedAt?: number;
}

const POSTS = { table: 'channel_posts', number: 'rseq', owner: 'roomId' } as const;

/** 0 stands for the end of the journal. */
const upperBound = (number: number): number => number || Number.MAX_SAFE_INTEGER;

function readNumber({ rseq, seq, at, head, editedAt, movedAt }: Row): PostNumber {
  const [msgId, del, sec] = readList<unknown>(head);
  return {
    rseq: num(rseq),
    seq: num(seq),
    at: num(at),
    ...(typeof msgId === 'string' && { msgId }),
    ...(del === 1 && { del }),
    ...(typeof sec === 'string' && { sec }),
    ...(editedAt !== null && { editedAt: num(editedAt) }),
    ...(movedAt && { movedAt: num(movedAt) }),
  };
}

export const journalPageOps = (core: StoreCore) => {
  const firstRseqSince = (roomId: string, sinceAt: number, from: number): number =>
    sinceAt > 0 ? firstSince(core, POSTS, roomId, sinceAt, from) : from;

  const posts = (rows: Sql, maxBytes: number): ChannelPost[] =>
    readWithin(core, rows, maxBytes, ({ data }) => bytesOf(data), readPost);

  return {
    channelPageR(
      roomId: string,
      { afterR, beforeR = 0, floorSeq = 0, limit = 100, sinceAt = 0, maxBytes = Infinity }: JournalPage = {},
    ): ChannelPost[] {
      const first = firstNumber(core, roomId, floorSeq);
      const page = (side: Sql): ChannelPost[] =>
        posts(
          sql`SELECT seq, at, data, rseq FROM channel_posts WHERE roomId = ${roomId} AND ${side}
            LIMIT ${limit} + 0`,
          maxBytes,
        );
      if (afterR === undefined)
        return page(sql`rseq < ${upperBound(beforeR)} AND rseq >= ${first} ORDER BY rseq DESC`);
      const next = Math.max(afterR + 1, first);
      return page(sql`rseq >= ${firstRseqSince(roomId, sinceAt, next)} ORDER BY rseq`);
    },

    /** A page of posts after a number, like that of `channelPageR`, but without the texts. */
    channelNumbers(
      roomId: string,
      {
        afterR = 0,
        floorSeq = 0,
        limit = 100,
        sinceAt = 0,
        changedSince = 0,
      }: Omit<JournalPage, 'beforeR' | 'maxBytes'>,
    ): PostNumber[] {
      const next = Math.max(afterR + 1, firstNumber(core, roomId, floorSeq));
      // The plus signs have SQLite begin with the few changed posts. Otherwise it would read all posts of the room.
      const asked =
        changedSince > 0
          ? sql`+roomId = ${roomId} AND +rseq >= ${next} AND seq IN (
              SELECT seq FROM post_edits WHERE roomId = ${roomId} AND changedAt >= ${changedSince}
              ORDER BY changedAt DESC LIMIT ${limit} + 0)`
          : sql`roomId = ${roomId} AND rseq >= ${firstRseqSince(roomId, sinceAt, next)}`;
      const noted = (column: string): Sql =>
        raw(`(SELECT edit.${column} FROM post_edits AS edit WHERE edit.seq = channel_posts.seq)`);
      return core._all`SELECT rseq, seq, at, ${raw(POST_HEAD)} AS head, ${noted('at')} AS editedAt,
          ${noted('movedAt')} AS movedAt
        FROM channel_posts WHERE ${asked}
        ORDER BY rseq LIMIT ${limit} + 0`.map(readNumber);
    },

    /** Whether there are posts between two positions. Deleted ones count. */
    hasChannelPosts: (roomId: string, afterSeq: number, beforeSeq = Number.MAX_SAFE_INTEGER): boolean =>
      core._has`SELECT 1 FROM channel_posts WHERE roomId = ${roomId} AND seq > ${afterSeq}
        AND seq < ${beforeSeq} LIMIT 1`,

    /** The posts after the position `since`; all of them when there is no limit. */
    channelHistory: (roomId: string, since = 0, limit = 0, maxBytes = Infinity): ChannelPost[] =>
      posts(
        sql`SELECT seq, at, data, rseq FROM channel_posts WHERE roomId = ${roomId} AND seq > ${since}
          ORDER BY seq LIMIT ${limit || -1} + 0`,
        maxBytes,
      ),

    channelHistoryBefore: (
      roomId: string,
      before = 0,
      floor = 0,
      limit = 100,
      maxBytes = Infinity,
    ): ChannelPost[] =>
      posts(
        sql`SELECT seq, at, data FROM channel_posts WHERE roomId = ${roomId} AND seq < ${upperBound(before)}
          AND seq > ${floor} ORDER BY seq DESC LIMIT ${limit} + 0`,
        maxBytes,
      ),

    /** Removes posts from before `cutoff`, at most `max` at a time. Those in `keep` stay. */
    pruneChannelPostsOlder: (
      roomId: string,
      cutoff: number,
      max = 5000,
      keep: ReadonlySet<string> = new Set(),
    ): RemovedPost[] =>
      core._tx(() => {
        const due: ChannelPost[] = [];
        const oldest = core._p(
          `SELECT seq, at, data, rseq FROM channel_posts WHERE roomId = ? ORDER BY seq LIMIT ? + 0`,
        );
        for (const row of oldest.iterate(roomId, max)) {
          // Posts lie in the order of their times, so all later ones are too young to be deleted.
          if (num(row.at) >= cutoff) break;
          const post = readPost(row);
          if (!post.msgId || !keep.has(post.msgId)) due.push(post);
        }
        if (!due.length) return [];

        core.keepSeq();
        // This number never goes back: a post that was kept for a while may be deleted after posts that are newer.
        const outlived = Math.max(Number(core._meta(outlivedKey(roomId))) || 0, (due.at(-1)?.rseq ?? 0) + 1);
        core._meta(outlivedKey(roomId), String(outlived));
        return due.map((post) => {
          const { seq, msgId = '' } = post;
          core._run`DELETE FROM channel_posts WHERE seq = ${seq}`;
          core._run`DELETE FROM post_edits WHERE seq = ${seq}`;
          if (msgId) forgetId(roomId, msgId, seq);
          return { msgId, author: authorOf(post) ?? '' };
        });
      }),
  };

  /** Forgets a post's id and reactions, but not when a newer post has the same id. */
  function forgetId(roomId: string, msgId: string, seq: number): void {
    const forgotten = core._run`DELETE FROM channel_post_ids WHERE roomId = ${roomId} AND msgId = ${msgId}
      AND seq = ${seq}`;
    const newer =
      !forgotten && core._has`SELECT 1 FROM channel_post_ids WHERE roomId = ${roomId} AND msgId = ${msgId}`;
    if (!newer) core._run`DELETE FROM channel_reactions WHERE roomId = ${roomId} AND msgId = ${msgId}`;
  }
};
