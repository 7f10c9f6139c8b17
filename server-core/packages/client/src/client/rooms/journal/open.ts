/**
 * Turns the posts and comments of a room into events for the host. One that this device can't open, or that its author did not
 * write, becomes an error event.
 */
import { AppError } from '@tarvesk/basics';
import { type Fields, fieldsOf, isFields, listOf, numberOr, textOr } from '@tarvesk/wire';
import { mentionsRef } from '../../../mentions.ts';
import { judgeRow } from '../../delivery/rows.ts';
import { misplaced, writtenAt } from '../../inbound/binding.ts';
import { cardOf, fwdOut, replyRef, timeOf } from '../../messages/references.ts';
import { CLOCKS_MS, HOMES_CLOCKS_MS } from '../../net/server-clock.ts';
import type { Client } from '../../types/client.ts';
import type { ClientEvent, EventOf } from '../../types/events.ts';
import { openObject } from '../keys/sealed-object.ts';
import { forged, GENUINE, type Judgement } from '../shared-key/author-key.ts';
import { closedSection, type JournalPost, readPost } from './post-record.ts';

const NO_KEY = 'нет ключа эпохи';
const NOT_OPENED = 'не расшифровать';
export const NOT_SIGNED = 'подпись автора не сходится';
const NOT_CHECKED = 'подпись автора пока не проверить';

export const isKeyMissing = ({ error }: ClientEvent): boolean => error === NO_KEY;

const RETRY_MS = 1500;
const MAX_RETRIES = 3;

/** `_ek`: a later try may open the post. */
type Opened =
  { readonly object: Fields } | { readonly error: string; readonly _ek?: true; readonly unsigned?: string };

export interface PostOpening {
  /** A post as the journal has it. `seq` is its position, as far as that is known. */
  findRow(roomId: string, msgId: string, seq?: number): Promise<Fields | undefined>;
  /** The opened content of a post or comment. Null when it was deleted; raises when it can't be read. */
  rowObject(roomId: string, row: Fields | undefined, thread?: string): Promise<Fields | null>;
  /** The opened content of a post, whichever section the post lies in now. */
  postObject(roomId: string, msgId: string): Promise<Fields | null>;
  /** Opens a post of the journal. Deleted and hidden ones become events with `_ignore`, so that a page has no holes. */
  openPost(roomId: string, post: unknown): Promise<ClientEvent>;
  /**
   * Opens a post that arrives while the device is connected. Its key may come a little later, so this tries again. `onEvent` gets
   * at most one event.
   */
  takePost(
    roomId: string,
    post: unknown,
    onEvent: (event: ClientEvent) => unknown,
    tries?: number,
  ): Promise<void>;
  /** The closed section whose key seals a post, null for the room's key; undefined when the post can't be read. */
  keySectionOf(roomId: string, msgId: string): Promise<string | null | undefined>;
  /** Opens a post that wasn't deleted, or a comment on the post `thread`. */
  openContent(roomId: string, post: unknown, thread?: string): Promise<ClientEvent>;

  /** Loads the keys that this device lacks for these posts or comments. */
  loadKeysFor(roomId: string, posts: readonly Fields[]): Promise<void>;
}

/** The room's homeserver stamps the edit of a comment by its own clock, and may be ahead of the author's by this much. */
const COMMENT_CLOCKS_MS = HOMES_CLOCKS_MS + CLOCKS_MS;

export function postOpening(c: Client): PostOpening {
  /** Whether this device has a key for the epoch that may fit: one that has opened something, or was never tried. */
  function hasKey(keyRoom: string, epoch: number): boolean {
    const key = c.rooms.keys.held(keyRoom, epoch);
    return key !== null && key.state !== 'doubtful';
  }

  function unseal({ keyRoom, epoch, nonce, ct }: JournalPost): Opened {
    const key = c.rooms.keys.get(keyRoom, epoch);
    const object = key && openObject(key, nonce, ct);
    if (key) c.rooms.keys.tried(keyRoom, epoch, object !== null);
    if (object) return { object };
    return { error: hasKey(keyRoom, epoch) ? NOT_OPENED : NO_KEY };
  }

  const isGroup = (roomId: string): boolean => c._groups.has(roomId) || c.isGkRoom(roomId);

  /** Whether the author wrote this text, under this id and in this place. */
  async function judge(
    roomId: string,
    post: JournalPost,
    object: Fields,
    thread: string,
  ): Promise<Judgement> {
    const { msgId, sigEp, epoch, from, at, editedAt } = post;
    // The sealed text names its own id. Else an old message could come again under a new one.
    if (object.msgId && object.msgId !== msgId)
      return forged(`id внутри (${textOr(object.msgId, '')}) другой`);
    if (misplaced(object, { thread })) return forged('написано в другом месте');
    // Posts of a channel need no signature: its homeserver takes them from managers alone.
    if (!object.a && !isGroup(roomId)) return GENUINE;
    // A text from before the last edit is refused. Else a manager who moves a post could bring back what its author has
    // changed.
    const clocksMs = thread ? COMMENT_CLOCKS_MS : 0;
    if (numberOr(object.editedAt, 0) + clocksMs < editedAt) return forged('старше последней правки');
    const signedAt = Math.max(at ?? Date.now(), writtenAt(object), editedAt);
    return c.rooms.judgeAuthor(roomId, sigEp ?? epoch, object, from, signedAt);
  }

  async function read(roomId: string, post: JournalPost, thread: string): Promise<Opened> {
    const opened = unseal(post);
    if ('error' in opened) return opened;
    const author = await judge(roomId, post, opened.object, thread);
    if (author.is === 'genuine') return opened;
    const error = author.is === 'forged' ? NOT_SIGNED : NOT_CHECKED;
    c._log(`[gk] ${error}: ${roomId} ${post.from} ${post.msgId}: ${author.why}`);
    // The author's homeserver may be gone for good: the host can still show the text, as one that nobody vouches for.
    return author.is === 'forged'
      ? { error }
      : { error, _ek: true, unsigned: textOr(opened.object.body, '') };
  }

  function signedEvent(roomId: string, post: JournalPost, { ctx: _, ...object }: Fields): ClientEvent {
    const { from, msgId, seq, at, sec } = post;
    const event = c.inbound.toEvent(object, { from, roomId, msgId });
    const isMessage = event.kind === 'text' || event.kind === 'attachment' || event.kind === 'gift';
    if (!isMessage || event._ignore) return { kind: 'gk-other', from, roomId, seq, msgId, _ignore: true };
    // If somebody else has edited a post, its first author is shown only when editor and homeserver name the same user.
    const author = object.au === post.author ? post.author : null;
    const edited = { editedAt: timeOf(object.editedAt), ...(author && { author }) };
    return { ...event, seq, at, ...edited, gk: true, sec };
  }

  function plainEvent(roomId: string, post: JournalPost, object: Fields): EventOf<'text'> {
    const { from, msgId, seq, at, sec } = post;
    const text = textOr(object.body, '');
    return {
      kind: 'text',
      text,
      // The text has no signature. Everybody who holds the channel's key could have written it, also the homeserver of
      // a public channel.
      unsigned: text,
      preview: cardOf(object.preview),
      editedAt: timeOf(object.editedAt),
      mentions: mentionsRef(object.mn),
      ...{ from, roomId, seq, at, msgId, sec },
      ...(object.rt ? { reply: replyRef(object.rt) } : {}),
      ...fwdOut(object.fw),
    };
  }

  return {
    async findRow(roomId, msgId, seq = 1) {
      const query = { roomId, msgId, since: Math.max(0, seq - 1), limit: 1 };
      const { posts } = await c.rooms.get('channel/history', query);
      // An older homeserver looks only at the position, and may give another post.
      return listOf(posts)
        .filter(isFields)
        .find((post) => post.msgId === msgId);
    },

    async rowObject(roomId, row, thread = '') {
      if (!row || row.del) return null;
      await c.rooms.loadKeysFor(roomId, [row]);
      const opened = await read(roomId, readPost(roomId, row), thread);
      // An edit takes nothing over from an unsigned text. The user signs the new form, and the homeserver of a public
      // channel may have written the old one.
      if ('object' in opened) return opened.object.a ? opened.object : {};
      throw new AppError(opened.error, { code: 'damaged' });
    },

    postObject: async (roomId, msgId) => c.rooms.rowObject(roomId, await c.rooms.findRow(roomId, msgId)),

    async keySectionOf(roomId, msgId) {
      const row = await c.rooms.findRow(roomId, msgId);
      const isRead = await c.rooms.rowObject(roomId, row).catch(() => null);
      return row && isRead ? closedSection(row) : undefined;
    },

    async openPost(roomId, value) {
      const { del, hidden, rseq: number } = fieldsOf(value);
      const rseq = numberOr(number, 0);
      if (del || hidden) {
        const { from, msgId, seq, at } = readPost(roomId, value);
        const place = { roomId, seq, at, rseq, _ignore: true };
        if (del) return { kind: 'gk-del', from, msgId, del: true, ...place };
        return { kind: 'gk-hidden', hidden: true, ...place };
      }
      const event = await c.rooms.openContent(roomId, value);
      if (rseq) event.rseq = rseq;
      return event;
    },

    async takePost(roomId, post, onEvent, tries = 0) {
      await c.rooms.loadKeysFor(roomId, [fieldsOf(post)]);
      const event = await c.rooms.openPost(roomId, post);
      if (event._ignore) return;
      const mayOpenLater = isKeyMissing(event) || event._ek;
      if (!mayOpenLater || tries === MAX_RETRIES) {
        onEvent(event);
        return;
      }
      if (tries === 0 && isKeyMissing(event)) void c.requestChannelKeys(roomId, 'text');
      // If the connection ends before the next try, the post is read from the journal after the next connect.
      c.link.connection.after(RETRY_MS, () => c.rooms.takePost(roomId, post, onEvent, tries + 1));
    },

    async openContent(roomId, value, thread = '') {
      const post = readPost(roomId, value);
      const { from, msgId, seq, at, sec } = post;
      const opened = await read(roomId, post, thread);
      if ('error' in opened)
        return { from, roomId, seq, at, sec, ...(msgId && { msgId }), ...opened } as ClientEvent;
      const { object } = opened;
      const event = object.a ? signedEvent(roomId, post, object) : plainEvent(roomId, post, object);
      judgeRow(c, event);
      return event;
    },

    async loadKeysFor(roomId, posts) {
      const lacking = posts.filter((post) => {
        const { keyRoom, epoch, ct } = readPost(roomId, post);
        return ct !== '' && !hasKey(keyRoom, epoch);
      });
      const sections = new Set(lacking.map(closedSection));
      const loads = Array.from(sections, (sec) =>
        sec ? c.ensureSecKeys(roomId, sec) : c.ensureChannelKeys(roomId),
      );
      await Promise.all(loads);
    },
  };
}
