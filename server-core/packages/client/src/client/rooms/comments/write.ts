/** Writes comments on posts: signed by their author and sealed with the key that the post's readers hold. */
import { randomHex } from '@tarvesk/crypto/bytes';
import { CLIENT, type Fields, nonEmpty } from '@tarvesk/wire';
import { mentionsRef } from '../../../mentions.ts';
import { secById, secOpen } from '../../../room-rights/index.ts';
import { homeOf } from '../../links.ts';
import { attachmentRecord, chosenId } from '../../media/record.ts';
import { uncheckedRoomTag } from '../../media/tag.ts';
import type { AttachmentOptions } from '../../media/types.ts';
import { replyRef } from '../../messages/references.ts';
import { codeOf, RequestError, statusOf } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import type { AttachmentInner } from '../../types/inner.ts';
import { codedError } from '../coded-error.ts';
import { NO_CHANNEL_KEY } from '../journal/post.ts';
import type { RoomView } from '../room-view.ts';
import type { RoomKey, SealedObject } from '../shared-key/sending.ts';

const RETRIES = 2;

export interface CommentOptions {
  /** For repeated tries: the room knows the comment again by its id. */
  readonly msgId?: string;
  readonly reply?: unknown;
  readonly mentions?: readonly string[];
  readonly preview?: unknown;
  /** The section of the post, as far as it is known. */
  readonly sec?: string | null;
}

type SealedComment = SealedObject & { readonly sk?: 1; readonly sec?: string };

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

export interface CommentWriting {
  commentKey(room: RoomView): Promise<RoomKey>;
  sealComment(room: RoomView, inner: object, sec?: string | null): Promise<SealedComment>;
  sendComment(
    room: RoomView,
    path: string,
    body: Fields,
    inner: object,
    sec?: string | null,
  ): Promise<Fields>;
}

type Needs = Pick<
  Client,
  'rooms' | '_post' | 'getRoom' | 'media' | 'nowMs' | 'requestChannelKeys' | 'userId'
>;

const POST_PATH = `${CLIENT}rooms/comments/post`;
const EDIT_PATH = `${CLIENT}rooms/comments/edit`;

function textComment(text: string, times: object, { preview, reply, mentions }: CommentOptions): object {
  const rt = replyRef(reply);
  const mn = mentionsRef(mentions);
  return {
    t: 'text',
    body: text || '',
    ...times,
    ...(preview ? { preview } : {}),
    ...(rt && { rt }),
    ...(mn && { mn }),
  };
}

export function commentWriting(c: Needs): CommentWritingMembers & { rooms: CommentWriting } {
  return {
    async postComment(roomId, thread, text, options) {
      const { msgId = randomHex(8), sec } = options ?? {};
      const room = await c.getRoom(roomId);
      const inner = textComment(text, { msgId, sts: c.nowMs() }, options ?? {});
      const reply = await c.rooms.sendComment(room, POST_PATH, { roomId, thread, msgId }, inner, sec);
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
      const reply = await c.rooms.sendComment(room, POST_PATH, body, attachment, options.sec);
      return { ...reply, msgId, attachment };
    },

    async editComment(roomId, msgId, text, options) {
      const room = await c.getRoom(roomId);
      const inner = textComment(text, { msgId, editedAt: Date.now() }, options ?? {});
      return c.rooms.sendComment(room, EDIT_PATH, { roomId, msgId }, inner, options?.sec);
    },

    deleteComment: (roomId, msgId) => c._post(`${CLIENT}rooms/comments/delete`, { roomId, msgId }),

    rooms: {
      async commentKey(room) {
        const key = await c.rooms.rootKey(room);
        if (key) return key;
        void c.requestChannelKeys(room.id);
        throw codedError('no-key', NO_CHANNEL_KEY);
      },

      async sealComment(room, inner, sec = null) {
        const isClosed = sec !== null && secById(room, sec) !== null && !secOpen(room, sec);
        const key = isClosed ? await c.rooms.sectionKeyFor(room, sec) : await c.rooms.commentKey(room);
        return { ...(await c.rooms.sealSigned(room.id, key, inner)), ...(isClosed && { sec, sk: 1 }) };
      },

      async sendComment(room, path, body, inner, sec = null) {
        let view = room;
        let section = sec;
        for (let retries = 0; ; retries++) {
          try {
            return await c._post(path, { ...body, ...(await c.rooms.sealComment(view, inner, section)) });
          } catch (error) {
            // The post lies in a closed section, or that one's key was changed meanwhile.
            const isOtherKey = statusOf(error) === 409 && codeOf(error) === 'sec-epoch';
            if (!isOtherKey || retries === RETRIES) throw error;
            if (error instanceof RequestError && error.sec !== undefined) section = nonEmpty(error.sec);
            view = await c.getRoom(room.id);
          }
        }
      },
    },
  };
}
