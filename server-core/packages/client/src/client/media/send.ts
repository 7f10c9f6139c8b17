/** Sends files into chats: the upload first, then a message that names the file. */
import { AppError } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { homeOf, isGoneCode, isRoomId } from '@tarvesk/wire';
import { goneError } from '../messages/peer-state.ts';
import { replyRef } from '../messages/references.ts';
import type { SendResult } from '../messages/types.ts';
import type { RoomView } from '../rooms/room-view.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentInner, AttachmentRecord } from '../types/inner.ts';
import { copyFile } from './copying.ts';
import { attachmentRecord, chosenId, forwardedRecord } from './record.ts';
import { dmTag, roomTag, tagUploaded } from './tag.ts';
import type { AttachmentOptions, AttachmentSent, MediaGroup, MediaMembers, UploadedBlob } from './types.ts';

/** Known before the upload: a file goes with the message that names it. */
const idFor = (options: AttachmentOptions): string => chosenId(options).msgId ?? randomHex(8);

export function attachmentSending(c: Client) {
  /** Nothing is uploaded or copied for somebody who no longer exists or does not want it. */
  async function assertWelcome(
    peerId: string,
    { mime, voice, videoNote }: Pick<AttachmentRecord, 'mime' | 'voice' | 'videoNote'>,
  ): Promise<void> {
    if (peerId === c.userId) return;
    const peer = await c.peerState(peerId).catch(() => null);
    if (isGoneCode(peer?.state)) throw goneError(peer.state, peer);
    await c.assertMediaAllowed(peerId, { mime, voice, videoNote });
  }

  function sectionOf(room: RoomView, options: object | null): { sec?: string } {
    const sec = c.rooms.sectionFor(room, options);
    return sec ? { sec } : {};
  }

  /** The forwarded file belongs to its new chat: the old one may be erased, or its homeserver may end. */
  async function ownCopy(att: AttachmentRecord, group: MediaGroup | null): Promise<AttachmentRecord> {
    const copy = await copyFile(c, att, group);
    if (!copy) throw new AppError('Сервер не сделал копию файла', { code: 'server-error' });
    const { _origin, origin, thumb, ...kept } = att;
    return { ...kept, ...copy };
  }

  async function sendDirect(peerId: string, inner: AttachmentInner): Promise<SendResult> {
    const result = await c.messages.sendObject(peerId, inner);
    if (result.gone) throw goneError(result.gone, result);
    if (result.delivered || result.queued) await c.sync.copySent(peerId, inner);
    return result;
  }

  async function uploadAll(bytes: Uint8Array, options: AttachmentOptions, group: MediaGroup | null) {
    const thumb = await c.media.uploadPreview(options, group);
    return { thumb, blob: await c.media.uploadFile(bytes, options, group) };
  }

  async function sendToPeer(
    peerId: string,
    blob: UploadedBlob,
    size: number,
    options: AttachmentOptions,
  ): Promise<AttachmentSent> {
    const meta: AttachmentInner = {
      ...attachmentRecord(blob, size, options),
      ...chosenId(options),
      ...(peerId === c.userId && { favOwn: true }),
    };
    const { msgId, delivered, queued, stale, unreachable } = await sendDirect(peerId, meta);
    return {
      ...blob,
      msgId,
      meta,
      delivered,
      queued,
      ...(stale && { stale }),
      ...(unreachable && { unreachable }),
    };
  }

  async function sendToRoom(
    room: RoomView,
    blob: UploadedBlob,
    size: number,
    options: AttachmentOptions,
  ): Promise<AttachmentSent> {
    const rt = replyRef(options.reply);
    const meta: AttachmentInner = {
      ...attachmentRecord(blob, size, options),
      ...chosenId(options),
      origin: homeOf(c.userId),
      ...(rt && { rt }),
      ...sectionOf(room, options),
    };
    return c.rooms.sendInner(room, meta, { ...blob, meta });
  }

  return {
    async mediaGroupFor(peerId) {
      return isRoomId(peerId) ? roomTag(await c.getRoom(peerId), c.userId) : dmTag(peerId);
    },

    async sendAttachment(peerId, bytes, options = {}) {
      if (isRoomId(peerId)) return c.sendRoomAttachment(peerId, bytes, options);
      await assertWelcome(peerId, options);
      const msgId = idFor(options);
      const { blob, thumb } = await uploadAll(bytes, options, dmTag(peerId, msgId));
      return sendToPeer(peerId, blob, bytes.length, { ...options, msgId, thumb });
    },

    async sendRoomAttachment(roomId, bytes, options = {}) {
      const room = await c.getRoom(roomId);
      const msgId = idFor(options);
      const { blob, thumb } = await uploadAll(bytes, options, roomTag(room, c.userId, msgId));
      return sendToRoom(room, blob, bytes.length, { ...options, msgId, thumb });
    },

    async sendUploadedAttachment(peerId, blob, size, options = {}) {
      const room = isRoomId(peerId) ? await c.getRoom(peerId) : null;
      if (!room) await assertWelcome(peerId, options);
      const msgId = idFor(options);
      const group = room ? roomTag(room, c.userId, msgId) : dmTag(peerId, msgId);
      await tagUploaded(c, [blob.mediaId], group);
      const named = { ...options, msgId, thumb: await c.media.uploadPreview(options, group) };
      return room ? sendToRoom(room, blob, size, named) : sendToPeer(peerId, blob, size, named);
    },

    async forwardAttachment(peerId, att, options = null) {
      const msgId = randomHex(8);
      const forwarded = async (group: MediaGroup | null) => ({
        ...forwardedRecord(await ownCopy(att, group), homeOf(c.userId), options),
        msgId,
      });
      if (isRoomId(peerId)) {
        const room = await c.getRoom(peerId);
        const inner = await forwarded(roomTag(room, c.userId, msgId));
        return c.rooms.sendInner(room, { ...inner, ...sectionOf(room, options) });
      }
      await assertWelcome(peerId, att);
      const inner = await forwarded(dmTag(peerId, msgId));
      const { delivered, queued, stale } = await sendDirect(peerId, inner);
      return { msgId, delivered, queued, ...(stale && { stale }) };
    },
  } satisfies Partial<MediaMembers>;
}
