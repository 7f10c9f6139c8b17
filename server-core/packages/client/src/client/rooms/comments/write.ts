/** Writes comments on posts: signed by their author and sealed with the key that the post's readers hold. */
import { randomHex } from '@tarvesk/crypto/bytes';
import { CLIENT, type Fields } from '@tarvesk/wire';
import { homeOf } from '../../links.ts';
import { attachmentRecord, chosenId } from '../../media/record.ts';
import { uncheckedRoomTag } from '../../media/tag.ts';
import type { AttachmentOptions } from '../../media/types.ts';
import { replyRef } from '../../messages/references.ts';
import { type TextParts, textInner } from '../../messages/text-inner.ts';
import type { Client } from '../../types/client.ts';
import type { AttachmentInner } from '../../types/inner.ts';
import { postSealed } from '../journal/post-sealed.ts';
import type { RoomView } from '../room-view.ts';

export interface CommentOptions {
  /** For repeated tries: the room knows the comment again by its id. */
  readonly msgId?: string;
  readonly reply?: unknown;
  readonly mentions?: readonly string[];
  readonly preview?: unknown;
  /** The section of the post, as far as it is known. */
  readonly sec?: string | null;
}

/** `thread` is the id of the commented post. */
export interface CommentWritingMembers {
  postComment(roomId: string, thread: string, text: string, options?: CommentOptions | null): Promise<Fields>;
  postCommentAttachment(
    roomId: string,
    thread: string,
    bytes: Uint8Array,
    options?: AttachmentOptions,
  ): Promise<Fields>;
  editComment(roomId: string, msgId: string, text: string, options?: CommentOptions | null): Promise<Fields>;
  deleteComment(roomId: string, msgId: string): Promise<Fields>;
}

const POST_PATH = `${CLIENT}rooms/comments/post`;
const EDIT_PATH = `${CLIENT}rooms/comments/edit`;

const partsOf = (options: CommentOptions | null | undefined): TextParts => {
  const { preview, reply, mentions } = options ?? {};
  return { preview, reply, mentions };
};

export function commentWriting(c: Client): CommentWritingMembers {
  /** `sec`: where the post lies, as far as it is known. */
  const send = (
    room: RoomView,
    path: string,
    body: Fields,
    inner: object,
    thread: string | undefined,
    sec: string | null = null,
  ) =>
    postSealed(c, room, sec, async (current, section) => {
      const { sk, ...key } = await c.rooms.contentKey(current, section);
      const sealed = await (thread
        ? c.rooms.sealPost(current.id, key, inner, thread)
        : c.rooms.sealSigned(current.id, key, inner));
      return c._post(path, { ...body, ...sealed, ...(sk && { sec: section, sk }) });
    });

  return {
    async postComment(roomId, thread, text, options) {
      const { msgId = randomHex(8), sec } = options ?? {};
      const room = await c.getRoom(roomId);
      const inner = { ...textInner(text || '', partsOf(options)), msgId, sts: c.nowMs() };
      c.rooms.threads.set(msgId, thread);
      const reply = await send(room, POST_PATH, { roomId, thread, msgId }, inner, thread, sec);
      return { ...reply, msgId };
    },

    async postCommentAttachment(roomId, thread, bytes, options = {}) {
      const room = await c.getRoom(roomId);
      const group = uncheckedRoomTag(roomId, room);
      const thumb = options.thumb ?? (await c.media.uploadPreview(options, group));
      const blob = await c.media.uploadFile(bytes, options, group);
      const { msgId = randomHex(8) } = chosenId(options);
      const rt = replyRef(options.reply);
      const attachment: AttachmentInner = {
        ...attachmentRecord(blob, bytes.length, { ...options, thumb }),
        // Participants of other homeservers fetch the file from the author's.
        origin: homeOf(c.userId),
        msgId,
        sts: c.nowMs(),
        ...(rt && { rt }),
      };
      const body = { roomId, thread, msgId };
      const reply = await send(room, POST_PATH, body, attachment, thread, options.sec);
      return { ...reply, msgId, attachment };
    },

    async editComment(roomId, msgId, text, options) {
      const room = await c.getRoom(roomId);
      const inner = { ...textInner(text || '', partsOf(options)), msgId, editedAt: c.nowMs() };
      return send(room, EDIT_PATH, { roomId, msgId }, inner, c.rooms.threads.get(msgId), options?.sec);
    },

    deleteComment: (roomId, msgId) => c._post(`${CLIENT}rooms/comments/delete`, { roomId, msgId }),
  };
}
