/** Comments on the posts of a room's journal. */
import type { Row } from '@tarvesk/platform';
import { num, readJson, type StoreCore } from '../database/core.ts';
import { bytesOf, PAGE_BYTES, pageSize, readWithin } from '../database/limits.ts';
import { sql } from '../database/sql.ts';
import { type RemovedPost, toRemoved } from './channel-post.ts';

export interface CommentFields {
  msgId: string;
  from?: string;
  epoch?: number;
  ct?: string;
  nonce?: string;
  sec?: string | undefined;
  sk?: 1 | undefined;
  /** Set when the comment was moved with its post: the key's epoch under which the author signed. */
  sigEp?: number | undefined;
  editedAt?: number;
}

export interface CommentRecord {
  id: number;
  /** The id of the commented post. */
  thread: string;
  msgId: string;
  at: number;
  from: string;
  del: boolean;
  /** 0 when the comment was never edited. */
  editedAt: number;
  /** Null once the comment is deleted. */
  post: (CommentFields & { at: number }) | null;
}

/**
 * A deleted row has an empty `data`, so it isn't parsed: `del` alone decides that `post` is null.
 */
const toRecord = (row: Row): CommentRecord => ({
  id: num(row.id),
  thread: String(row.thread),
  msgId: String(row.msgId),
  at: num(row.at),
  from: String(row.sender ?? ''),
  del: Boolean(row.del),
  editedAt: num(row.editedAt),
  post: row.del ? null : readJson(row.data, null),
});

export const commentOps = (core: StoreCore) => {
  function commentGet(roomId: string, msgId: string): CommentRecord | null {
    const row = core._get`SELECT * FROM comments WHERE roomId = ${roomId} AND msgId = ${String(msgId)}`;
    return row ? toRecord(row) : null;
  }

  return {
    commentGet,

    /** Throws when the room has a comment with that id. */
    commentAdd(roomId: string, thread: string, comment: CommentFields): { id: number; at: number } {
      // One reading of the clock goes into both the column and the JSON, so `at` in the record and
      // in its `post` agree.
      const at = core.now();
      const id = core._insert`
        INSERT INTO comments (roomId, thread, msgId, at, sender, data, del)
        VALUES (${roomId}, ${String(thread)}, ${String(comment.msgId)}, ${at}, ${String(comment.from ?? '')},
          ${JSON.stringify({ ...comment, at })}, 0)`;
      return { id, at };
    },

    commentsPage(
      roomId: string,
      thread: string,
      { after, before, limit }: { after?: unknown; before?: unknown; limit?: unknown } = {},
    ): { list: CommentRecord[]; more: boolean } {
      // An `after` of 0 still reads forward, from the first comment on. Null counts as not given.
      const forward = after !== undefined && after !== null;
      const edge = Number(forward ? after : before) || 0;
      // Without a usable edge a backward page starts at the newest comment. With ids 1 to 5 and a
      // limit of 2 it reads 5 and 4 and returns [4, 5] with `more` true; `before` 4 then gives [2,
      // 3].
      const from = forward || edge > 0 ? edge : Number.MAX_SAFE_INTEGER;
      const behind = (id: number) =>
        forward ? sql`id > ${id} ORDER BY id` : sql`id < ${id} ORDER BY id DESC`;
      // Deleted comments are not filtered out here. They come as records whose `post` is null,
      // whereas the counts below omit them.
      const page = sql`SELECT * FROM comments WHERE roomId = ${roomId} AND thread = ${String(thread)}
        AND ${behind(from)} LIMIT ${pageSize(limit, 100, 500)} + 0`;
      const list = readWithin(core, page, PAGE_BYTES, ({ data }) => bytesOf(data), toRecord);
      const last = list.at(-1)?.id;
      // The size limit can end a page before its row limit, so the length of the list doesn't tell
      // whether more follows. This asks for a row beyond the last one read, in the same direction,
      // and must use `last` from before the list is reversed.
      const more =
        last !== undefined &&
        core._has`SELECT id FROM comments WHERE roomId = ${roomId} AND thread = ${String(thread)}
          AND ${behind(last)} LIMIT 1`;
      return { list: forward ? list : list.reverse(), more };
    },

    commentCount: (roomId: string, thread: string): number =>
      core._number`SELECT count(*) FROM comments WHERE roomId = ${roomId} AND thread = ${String(thread)}
          AND del = 0`,

    /** The number of comments on each post. Posts without comments are left out. */
    commentCounts(roomId: string, threads: readonly string[]): Record<string, number> {
      // The ids travel as one JSON parameter, so the statement stays the same however many posts
      // are asked for.
      const counts = core._all`SELECT thread, count(*) AS n FROM comments WHERE roomId = ${roomId} AND del = 0
        AND thread IN (SELECT value FROM json_each(${JSON.stringify(threads)})) GROUP BY thread`;
      return Object.fromEntries(counts.map(({ thread, n }) => [String(thread), num(n)]));
    },

    commentEdit(roomId: string, msgId: string, patch: Partial<CommentFields>): CommentRecord | null {
      const comment = commentGet(roomId, msgId);
      if (!comment || comment.del) return null;
      // The patch wins over the stored fields, and those it doesn't name stay. A field given as
      // undefined vanishes, since JSON.stringify leaves it out: { sec: 'a' } patched with { sec:
      // undefined } becomes {}.
      core._run`UPDATE comments SET data = ${JSON.stringify({ ...comment.post, ...patch })},
        editedAt = ${Number(patch.editedAt) || core.now()} WHERE id = ${comment.id}`;
      return commentGet(roomId, msgId);
    },

    /** Replaces the comment's ciphertext by one under another key. */
    commentReseal(roomId: string, thread: string, msgId: string, patch: Partial<CommentFields>): void {
      const comment = commentGet(roomId, msgId);
      if (!comment?.post || comment.thread !== thread) return;
      // The `editedAt` column is left alone, so a new key doesn't by itself make the comment look
      // edited.
      core._run`UPDATE comments SET data = ${JSON.stringify({ ...comment.post, ...patch })}
        WHERE id = ${comment.id}`;
    },

    // The row stays with its id, thread and sender; only the content goes. Deleting it again
    // matches nothing because of `del = 0`.
    commentDelete: (roomId: string, msgId: string): number =>
      core._run`UPDATE comments SET del = 1, data = '' WHERE roomId = ${roomId}
          AND msgId = ${String(msgId)} AND del = 0`,

    // Unlike `commentDelete` this removes whole rows, at most `max` in a call, so a large backlog
    // takes several calls. A comment written exactly at `cutoff` stays, and so do rows already
    // marked as deleted.
    commentsPruneOlder: (roomId: string, cutoff: number, max = 5000): RemovedPost[] =>
      core._all`DELETE FROM comments WHERE id IN (
        SELECT id FROM comments WHERE roomId = ${roomId} AND del = 0 AND at < ${cutoff}
        LIMIT ${max} + 0) RETURNING msgId, sender AS author`.map(toRemoved),
  };
};
