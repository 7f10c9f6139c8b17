/** Reads the comments on posts, and how many there are. */
import { AppError } from '@tarvesk/basics';
import { type Fields, fieldsOf, isFields, listOf, MAX_THREADS, nonEmpty, numberOr } from '@tarvesk/wire';
import { setNewest } from '../../../util/newest.ts';
import { statusOf } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import type { ClientEvent } from '../../types/events.ts';
import { isKeyMissing, NOT_SIGNED } from '../journal/open.ts';
import { limitOf, openPage, positionOf } from '../journal/pages.ts';

const USUAL_PAGE = 100;
const MAX_PAGE = 500;
/** So many own comments are remembered with their post. For older ones the homeserver is asked. */
const MAX_OWN = 300;

/** `cid`: the comment's number among those on its post. */
export type OpenedComment = ClientEvent & { thread: string; cid: number };

export interface CommentPage {
  readonly items: OpenedComment[];
  readonly more: boolean;
  readonly count: number;
  /** Whether the room has comments switched on. */
  readonly comments: boolean;
  readonly postGone: boolean;
}

export interface CommentCounts {
  /** Post id to its number of comments; posts without any are left out. */
  readonly counts: Record<string, number>;
  readonly comments: boolean;
  /** The homeserver is too old for comments. */
  readonly legacy?: true;
}

export interface CommentReadingMembers {
  commentCounts(roomId: string, threads: readonly string[]): Promise<CommentCounts>;
  /** Reads comments newer than `after`, or older than `before` (0: the newest ones), in the order of writing. */
  getComments(
    roomId: string,
    thread: string,
    options?: { after?: number | null; before?: number; limit?: number },
  ): Promise<CommentPage>;
}

/** Where a comment stands: its post, and its number there. */
export interface CommentPlace {
  readonly thread: string;
  readonly cid: number;
}

export interface CommentReading {
  noteOwnComment(msgId: string, place: CommentPlace): void;
  /** The user's own comment as it is now, and its post, for which an edit has to be signed. */
  ownComment(roomId: string, msgId: string): Promise<{ object: Fields; thread: string }>;
  /** Opens a comment that came live, and loads its key if need be. */
  openComment(roomId: string, thread: string, comment: unknown): Promise<OpenedComment | null>;
}

/** Turns a comment into a row of the journal. It names its section only if it is sealed with that section's key. */
const rowOf = (comment: Fields): Fields => ({ ...comment, seq: 0, ...(!comment.sk && { sec: null }) });

export function commentReading(c: Client): CommentReadingMembers & { rooms: CommentReading } {
  /** Opens a comment with the keys that this device holds. */
  async function open(roomId: string, thread: string, comment: Fields): Promise<OpenedComment> {
    const { id, del } = comment;
    const place = { roomId, thread, cid: numberOr(id, 0), at: numberOr(comment.at, null) };
    const msgId = nonEmpty(comment.msgId);
    if (del) return { kind: 'comment-del', ...place, msgId, del: true };

    const opened = await c.rooms.openContent(roomId, rowOf(comment), thread);
    // Posts of a channel may be unsigned. A comment may not: the homeserver could show such a post as anybody's comment.
    if (opened.kind === 'text' && !opened.gk) {
      return { from: opened.from, ...place, msgId, error: NOT_SIGNED };
    }
    if (msgId && opened.from === c.userId && !opened.error) c.rooms.noteOwnComment(msgId, place);
    return { ...opened, ...place, msgId: opened.msgId ?? msgId };
  }

  return {
    async commentCounts(roomId, threads) {
      try {
        const body = { roomId, threads: threads.slice(0, MAX_THREADS) };
        const { counts, comments } = await c.rooms.post('comments/counts', body);
        const numbers = Object.entries(fieldsOf(counts)).map(([id, count]) => [id, numberOr(count, 0)]);
        return { counts: Object.fromEntries(numbers), comments: Boolean(comments) };
      } catch (error) {
        if (statusOf(error) !== 404) throw error;
        return { counts: {}, comments: false, legacy: true };
      }
    },

    async getComments(roomId, thread, { after = null, before = 0, limit = USUAL_PAGE } = {}) {
      const range = after === null ? { before: positionOf(before) } : { after: positionOf(after) };
      const query = { roomId, thread, limit: limitOf(limit, USUAL_PAGE, MAX_PAGE), ...range };
      const page = await c.rooms.get('comments', query);
      const rows = listOf(page.items).filter(isFields);
      await c.rooms.loadKeysFor(roomId, rows);
      const items = await openPage(rows, (row) => open(roomId, thread, row));
      if (items.some(isKeyMissing)) void c.requestChannelKeys(roomId);
      return {
        items,
        more: Boolean(page.more),
        count: numberOr(page.count, 0),
        comments: Boolean(page.comments),
        postGone: Boolean(page.postGone),
      };
    },

    rooms: {
      noteOwnComment(msgId, { thread, cid }) {
        if (c.ownComments.get(msgId)?.cid === cid) return;
        setNewest(c.ownComments, msgId, { thread, cid }, MAX_OWN);
        c.delivery.track({});
      },

      async ownComment(roomId, msgId) {
        const place = c.ownComments.get(msgId);
        const where = place ? { thread: place.thread, after: place.cid - 1, limit: 1 } : { msgId };
        const reply = await c.rooms.get('comments', { roomId, ...where });
        const row = listOf(reply.items)
          .filter(isFields)
          .find((item) => item.msgId === msgId && item.from === c.userId);
        const thread = place?.thread ?? nonEmpty(reply.thread);
        const object = row && thread ? await c.rooms.rowObject(roomId, rowOf(row), thread) : null;
        if (!object || !thread) throw new AppError('Комментарий не найден', { code: 'not-found' });
        c.rooms.noteOwnComment(msgId, { thread, cid: numberOr(row?.id, 0) });
        return { object, thread };
      },

      async openComment(roomId, thread, comment) {
        if (!isFields(comment)) return null;
        await c.rooms.loadKeysFor(roomId, [comment]);
        return open(roomId, thread, comment);
      },
    },
  };
}
