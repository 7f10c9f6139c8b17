/** The journal of a room. Its posts are numbered, no number is used twice, and a deleted post keeps its own. */

import { num, readJson, type StoreCore, textOrNull } from '../database/core.ts';
import { POST_HEAD } from '../database/record-fields.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { type ChannelPost, type PostFields, type RemovedPost, readPost, toRemoved } from './channel-post.ts';

interface FoundPost {
  seq: number;
  at: number;
  post: ChannelPost;
}

const counterKey = (roomId: string) => `rseq:${roomId}` as const;

export const outlivedKey = (roomId: string) => `outlived:${roomId}` as const;

const editedKey = (roomId: string) => `edited:${roomId}` as const;

const withoutUndefined = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;

/** The number of the first post after a position. Pages are then read by number, which is faster. */
export function firstNumber(core: StoreCore, roomId: string, floorSeq: number): number {
  const row = core._get`SELECT rseq FROM channel_posts WHERE roomId = ${roomId} AND seq > ${floorSeq}
    ORDER BY seq LIMIT 1`;
  return row ? num(row.rseq) : Number.MAX_SAFE_INTEGER;
}

export const journalOps = (core: StoreCore) => {
  function channelHead(roomId: string): number {
    const stored = core._number`SELECT max(rseq) FROM channel_posts WHERE roomId = ${roomId}`;
    return Math.max(Number(core._meta(counterKey(roomId))) || 0, stored);
  }

  /** The number of the oldest post that is still there. Without any post, the number that the next one will get. */
  const channelMinR = (roomId: string, floorSeq = 0): number =>
    Math.min(firstNumber(core, roomId, floorSeq), channelHead(roomId) + 1);

  function _nextRseq(roomId: string): number {
    const next = channelHead(roomId) + 1;
    core._meta(counterKey(roomId), String(next));
    return next;
  }

  function getChannelPost(
    roomId: string,
    msgId: string,
    { withDeleted = false }: { withDeleted?: boolean } = {},
  ): FoundPost | null {
    const row = core._get`SELECT p.seq, p.at, p.data, p.rseq
      FROM channel_post_ids AS i JOIN channel_posts AS p ON p.seq = i.seq
      WHERE i.roomId = ${roomId} AND i.msgId = ${String(msgId)}`;
    if (!row || !readJson(row.data, null)) return null;
    const post = readPost(row);
    if (post.del && !withDeleted) return null;
    return { seq: num(row.seq), at: num(row.at), post };
  }

  /** Writes the post anew. Its place in the journal stays, whatever the caller says. */
  function rewrite(roomId: string, { seq, at, post: old }: FoundPost, fields: PostFields): FoundPost {
    const post = withoutUndefined({ ...fields, seq, at, rseq: old.rseq }) as ChannelPost;
    const isMoved = post.sec !== old.sec;
    core._tx(() => {
      core._run`UPDATE channel_posts SET data = ${JSON.stringify(post)} WHERE seq = ${seq}`;
      if (!post.editedAt && !isMoved) return;
      const now = core.now();
      // Edits are noted in a table of their own, so that lists of numbers don't read the texts.
      core._run`INSERT INTO post_edits (seq, at, roomId, changedAt, movedAt)
        VALUES (${seq}, ${post.editedAt ?? null}, ${roomId}, ${now}, ${isMoved ? now : null})
        ON CONFLICT (seq) DO UPDATE SET at = excluded.at, roomId = excluded.roomId, changedAt = excluded.changedAt,
          movedAt = coalesce(excluded.movedAt, movedAt)`;
      core._meta(editedKey(roomId), String(now));
    });
    return { seq, at, post };
  }

  /** Turns posts into stubs that keep their numbers. A single statement does it, since a section may have very many. */
  const leaveStubs = (posts: Sql): RemovedPost[] =>
    core._all`UPDATE channel_posts SET data = json_patch('{}', json_object(
          'msgId', data ->> '$.msgId', 'from', coalesce(data ->> '$.author', data ->> '$.from'),
          'del', 1, 'delAt', ${core.now()}, 'seq', seq, 'at', at, 'rseq', rseq))
        WHERE ${posts} RETURNING data ->> '$.msgId' AS msgId, data ->> '$.from' AS author`.map(toRemoved);

  return {
    channelHead,
    getChannelPost,

    /**
     * What devices compare after each connect to see whether they have missed something of a room: its newest number,
     * when its record changed, when a post was last edited or moved, and the first number that is still there.
     */
    roomMark: (roomId: string): [head: number, changedAt: number, editedAt: number, first: number] => [
      channelHead(roomId),
      core._number`SELECT updatedAt FROM rooms WHERE id = ${roomId}`,
      Number(core._meta(editedKey(roomId))) || 0,
      Number(core._meta(outlivedKey(roomId))) || channelMinR(roomId),
    ],

    appendChannelPost: (roomId: string, fields: PostFields): ChannelPost =>
      core._tx(() => {
        const post = { seq: core.nextSeq(), rseq: _nextRseq(roomId), at: core.now(), ...fields };
        core._run`INSERT INTO channel_posts (seq, roomId, at, data, rseq)
          VALUES (${post.seq}, ${roomId}, ${post.at}, ${JSON.stringify(post)}, ${post.rseq})`;
        if (post.msgId) {
          core._run`REPLACE INTO channel_post_ids (roomId, msgId, seq)
            VALUES (${roomId}, ${String(post.msgId)}, ${post.seq})`;
        }
        return post;
      }),

    channelMinR,

    /** The places of these posts. Those that aren't in the journal are left out. */
    postPlaces: (roomId: string, msgIds: readonly string[]): Map<string, Pick<ChannelPost, 'seq' | 'sec'>> =>
      new Map(
        core._all`SELECT ids.msgId, p.seq, ${raw(POST_HEAD)} ->> 2 AS sec
          FROM json_each(${JSON.stringify(msgIds)}) AS asked
          JOIN channel_post_ids AS ids ON ids.roomId = ${roomId} AND ids.msgId = asked.value
          JOIN channel_posts AS p ON p.seq = ids.seq`.map((row) => [
          String(row.msgId),
          { seq: num(row.seq), sec: textOrNull(row.sec) ?? undefined },
        ]),
      ),

    /** Whether the journal has a post with this id. Deleted ones count too: sending one again doesn't bring it back. */
    hasChannelPostId: (roomId: string, msgId: string): boolean =>
      core._has`SELECT 1 FROM channel_post_ids WHERE roomId = ${roomId} AND msgId = ${String(msgId)}`,
    /** Whether a room of the user has this post. One query, since there may be tens of thousands of rooms. */
    isPostFor: (userId: string, msgId: string): boolean =>
      core._has`SELECT 1 FROM room_members JOIN channel_post_ids USING (roomId)
        WHERE userId = ${userId} AND msgId = ${msgId}`,

    /** Changes fields of a post. A field that is given as undefined is removed. */
    editChannelPost(roomId: string, msgId: string, fields: PostFields): FoundPost | null {
      const found = getChannelPost(roomId, msgId);
      return found && rewrite(roomId, found, { ...found.post, ...fields });
    },

    /** Replaces a post. Only its id and its place stay. */
    replaceChannelPost(roomId: string, msgId: string, post: PostFields): FoundPost | null {
      const found = getChannelPost(roomId, msgId);
      return found && rewrite(roomId, found, { ...post, msgId: found.post.msgId });
    },

    deleteChannelPost(roomId: string, msgId: string): boolean {
      const found = getChannelPost(roomId, msgId);
      if (found) leaveStubs(sql`seq = ${found.seq}`);
      return found !== null;
    },

    /** Deletes all posts of these sections, which the database finds by an index. */
    deleteChannelPostsBySec: (roomId: string, sections: readonly (string | number)[]): RemovedPost[] =>
      leaveStubs(sql`seq IN (SELECT seq FROM channel_posts WHERE roomId = ${roomId} AND rseq > 0
        AND CAST(${raw(POST_HEAD)} ->> 2 AS TEXT) IN (
          SELECT CAST(value AS TEXT) FROM json_each(${JSON.stringify(sections.map(String))})))`),

    /** Deletes the reactions to these posts and the comments on them. Gives the deleted comments. */
    deleteBelowPosts: (roomId: string, msgIds: readonly string[]): RemovedPost[] =>
      core._tx(() => {
        const posts = JSON.stringify(msgIds);
        core._run`DELETE FROM channel_reactions WHERE roomId = ${roomId}
          AND msgId IN (SELECT value FROM json_each(${posts}))`;
        return core._all`UPDATE comments SET del = 1, data = '' WHERE roomId = ${roomId}
          AND thread IN (SELECT value FROM json_each(${posts})) AND del = 0
          RETURNING msgId, sender AS author`.map(toRemoved);
      }),
  };
};
