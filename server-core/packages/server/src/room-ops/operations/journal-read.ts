/** Pages of a room's journal, by post numbers or by positions. Readers get only what they may see. */
import { asText } from '@tarvesk/wire';
import { isSecOff, type RoomRecord } from '../../rooms/index.ts';
import { floorOf, type PostPlace, sightOf } from '../../sections/index.ts';
import { type ChannelPost, PAGE_BYTES } from '../../store/index.ts';
import { NOT_IN, ok, type RoomOpContext, type RoomOpResult, type RoomOps, read } from '../context.ts';

const MAX_POSTS = 1000;
const MAX_NUMBERS = 5000;
/** The most bytes for apps that ask for the whole journal at once. Other homeservers refuse more than 25 MiB. */
const WHOLE_BYTES = 16 * 1024 * 1024;

/** Reads a whole number that isn't negative, since the database takes no other. */
const atLeast0 = (value: unknown): number =>
  Math.min(Number.MAX_SAFE_INTEGER, Math.max(0, Math.floor(Number(asText(value))) || 0));

/** The size of a page. A client that names 0 or no number gets the usual one. */
const sizeOf = (limit: unknown, usual: number, max: number): number =>
  Math.min(max, atLeast0(limit) || usual);

interface Reader {
  readonly room: RoomRecord;
  readonly params: RoomOpContext['params'];
  readonly floor: number;
  readonly canRead: (post: PostPlace) => boolean;
}

export const journalRead: RoomOps = ({ store }) => {
  const bounds = ({ room, floor }: Reader) => ({
    headR: store.channelHead(room.id),
    minR: store.channelMinR(room.id, floor),
  });

  /** Lists post numbers and ids without texts: devices compare them with the posts that they have. */
  function numberList(reader: Reader): RoomOpResult {
    const { room, params, floor, canRead } = reader;
    const count = sizeOf(params.limit, 2000, MAX_NUMBERS);
    const found = store.channelNumbers(room.id, {
      afterR: atLeast0(params.afterR),
      sinceAt: atLeast0(params.sinceAt),
      changedSince: atLeast0(params.changedSince),
      floorSeq: floor,
      limit: count + 1,
    });
    const ids = found.slice(0, count).map((post) => {
      const { rseq: r, msgId: id, del, editedAt: e, movedAt: m } = post;
      if (del) return { r, id, d: 1 };
      return canRead(post) ? { r, id, ...(e && { e }), ...(m && { m }) } : { r, h: 1 };
    });
    return ok({ r: true, ids, more: found.length > count, ...bounds(reader) });
  }

  /** A page by post numbers. It names deleted and hidden posts too, so a missing number means a lost post. */
  function numberPage(reader: Reader): RoomOpResult {
    const { room, params, floor, canRead } = reader;
    const forward = params.afterR != null;
    const limit = sizeOf(params.limit, 150, MAX_POSTS);
    const range = forward ? { afterR: atLeast0(params.afterR) } : { beforeR: atLeast0(params.beforeR) };
    const rows = store.channelPageR(room.id, { ...range, floorSeq: floor, limit, maxBytes: PAGE_BYTES });
    const last = rows.at(-1);
    const more =
      last !== undefined &&
      store.hasChannelPosts(room.id, forward ? last.seq : floor, forward ? undefined : last.seq);
    const posts = (forward ? rows : rows.reverse()).map((post) => {
      const { msgId, del, rseq, seq, at } = post;
      if (del) return { msgId, del, rseq, seq, at };
      return canRead(post) ? post : { rseq, seq, at, hidden: 1 };
    });
    return ok({ r: true, posts, more, ...bounds(reader) });
  }

  const visible = ({ canRead }: Reader, rows: readonly ChannelPost[]) =>
    rows.filter((post) => !post.del && canRead(post));

  function pageBefore(reader: Reader): RoomOpResult {
    const { room, params, floor } = reader;
    const before = atLeast0(params.before);
    const limit = sizeOf(params.limit, 100, MAX_POSTS);
    const rows = store.channelHistoryBefore(room.id, before, floor, limit, PAGE_BYTES);
    const oldest = rows.at(-1);
    return ok({
      posts: visible(reader, rows.toReversed()),
      more: oldest !== undefined && store.hasChannelPosts(room.id, floor, oldest.seq),
      prev: oldest?.seq ?? before,
      next: rows[0]?.seq ?? 0,
      back: true,
    });
  }

  function pageSince(reader: Reader): RoomOpResult {
    const { room, params, floor } = reader;
    const since = atLeast0(params.since);
    const limit = Math.min(MAX_POSTS, atLeast0(params.limit));
    const maxBytes = limit > 0 ? PAGE_BYTES : WHOLE_BYTES;
    const rows = store.channelHistory(room.id, Math.max(floor, since), limit, maxBytes);
    const newest = rows.at(-1);
    return ok({
      posts: visible(reader, rows),
      more: newest !== undefined && store.hasChannelPosts(room.id, newest.seq),
      next: newest?.seq ?? since,
      headR: store.channelHead(room.id),
    });
  }

  /** A single post, for somebody who edits it. */
  function onePost({ room, params, canRead }: Reader): RoomOpResult {
    const found = store.getChannelPost(room.id, asText(params.msgId));
    return ok({ posts: found && canRead(found.post) ? [found.post] : [] });
  }

  function modeOf({ r, ids, before, msgId }: RoomOpContext['params']): (reader: Reader) => RoomOpResult {
    if (msgId) return onePost;
    if (r) return ids ? numberList : numberPage;
    return before === undefined || before === null ? pageSince : pageBefore;
  }

  return {
    'channel-history': read(({ room, me, isPart, params }) => {
      if (!isPart) return NOT_IN;
      const sees = sightOf(room, me);
      const canRead = (post: PostPlace): boolean => sees(post) && !isSecOff(room, post.sec, me);
      return modeOf(params)({ room, params, floor: floorOf(room, me), canRead });
    }),
  };
};
