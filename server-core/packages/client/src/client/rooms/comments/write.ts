/** Writes comments on posts: signed by their author and sealed with the key that the post's readers hold. */
import { randomHex } from '@tarvesk/crypto/bytes';
import { type Fields, homeOf, numberOr } from '@tarvesk/wire';
import { attachmentRecord, chosenId } from '../../media/record.ts';
import { uncheckedRoomTag } from '../../media/tag.ts';
import type { AttachmentOptions } from '../../media/types.ts';
import { editedForm } from '../../messages/edited-form.ts';
import { replyRef } from '../../messages/references.ts';
import { type TextParts, textInner } from '../../messages/text-inner.ts';
import type { Client } from '../../types/client.ts';
import type { AttachmentInner, Inner } from '../../types/inner.ts';
import { postSealed } from '../journal/post-sealed.ts';
import type { RoomView } from '../room-view.ts';

export interface CommentOptions extends Pick<TextParts, 'preview' | 'reply' | 'mentions'> {
  /** The comment's id. A host that tries again gives the same one, so that the room keeps the comment once. */
  readonly msgId?: string;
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

const partsOf = (options: CommentOptions | null | undefined): TextParts => {
  const { preview, reply, mentions } = options ?? {};
  return { preview, reply, mentions };
};

export function commentWriting(c: Client): CommentWritingMembers {
  /** Sends a comment, and remembers on which post it stands: its edits have to be signed for that post. */
  async function post(
    room: RoomView,
    thread: string,
    inner: Inner & { msgId: string },
    sec?: string | null,
  ): Promise<Fields> {
    const { msgId } = inner;
    const body = { thread, msgId };
    const reply = await postSealed(c, room, { path: 'comments/post', body, inner, sec, thread });
    c.rooms.noteOwnComment(msgId, { thread, cid: numberOr(reply.id, 0) });
    return { ...reply, msgId };
  }

  return {
    async postComment(roomId, thread, text, options) {
      const { msgId = randomHex(8), sec } = options ?? {};
      const room = await c.getRoom(roomId);
      const inner = { ...textInner(text || '', partsOf(options)), msgId, sts: c.nowMs() };
      return post(room, thread, inner, sec);
    },

    async postCommentAttachment(roomId, thread, bytes, options = {}) {
      const room = await c.getRoom(roomId);
      const { msgId = randomHex(8) } = chosenId(options);
      const group = uncheckedRoomTag(room, c.userId, msgId);
      const thumb = await c.media.uploadPreview(options, group);
      const blob = await c.media.uploadFile(bytes, options, group);
      const rt = replyRef(options.reply);
      const inner: AttachmentInner & { msgId: string } = {
        ...attachmentRecord(blob, bytes.length, { ...options, thumb }),
        // Participants of other homeservers fetch the file from the author's.
        origin: homeOf(c.userId),
        msgId,
        sts: c.nowMs(),
        ...(rt && { rt }),
      };
      return { ...(await post(room, thread, inner, options.sec)), attachment: inner };
    },

    async editComment(roomId, msgId, text, options) {
      const room = await c.getRoom(roomId);
      const { object, thread } = await c.rooms.ownComment(roomId, msgId);
      const editedAt = c.messages.stamps.ofEdit(msgId);
      const edit = { ...textInner(text || '', partsOf(options)), msgId, editedAt };
      const inner = editedForm(c.userId, object, edit);
      return postSealed(c, room, {
        path: 'comments/edit',
        body: { msgId },
        inner,
        sec: options?.sec,
        thread,
      });
    },

    deleteComment: (roomId, msgId) => c.rooms.post('comments/delete', { roomId, msgId }),
  };
}
