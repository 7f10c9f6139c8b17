/** Sends files into chats: the upload first, then a message that names the file. */
import type { Fields } from '@tarvesk/wire';
import { homeOf, isGoneCode, isRoomId } from '@tarvesk/wire';
import { goneError } from '../messages/peer-state.ts';
import { replyRef } from '../messages/references.ts';
import type { SendResult } from '../messages/types.ts';
import { statusOf } from '../net/request-error.ts';
import { isSharedKeyGroup, type RoomView } from '../rooms/room-view.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentInner, AttachmentRecord } from '../types/inner.ts';
import { copyFile, isMissing } from './copying.ts';
import { attachmentRecord, blobIds, chosenId, forwardedRecord } from './record.ts';
import { dmTag, roomTag } from './tag.ts';
import type { AttachmentOptions, MediaGroup, MediaMembers, Preview, UploadedBlob } from './types.ts';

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

  function sectionOf(roomId: string, room: RoomView, options: object | null): { sec?: string } {
    const sec = isSharedKeyGroup(room) ? c.rooms.sectionFor(roomId, options) : null;
    return sec ? { sec } : {};
  }

  /**
   * The forwarded file belongs to its new chat: the old one may be erased, or its homeserver may end. What can't be had now
   * could not be read there either.
   */
  async function ownCopy(att: AttachmentRecord, group: MediaGroup | null): Promise<AttachmentRecord> {
    try {
      const copy = await copyFile(c, att, group);
      const { _origin, origin, thumb, ...kept } = att;
      if (copy) return { ...kept, ...copy };
    } catch (error) {
      if (isMissing(error) || statusOf(error) === 503) throw error;
    }
    // Without a copy the old file must at least outlive its chat; `mediaKeep` reports failures by its result.
    void c.mediaKeep(blobIds(att));
    return att;
  }

  async function sendDirect(peerId: string, inner: AttachmentInner): Promise<SendResult> {
    const result = await c.messages.sendObject(peerId, inner);
    if (result.gone) throw goneError(result.gone, result);
    if (result.delivered || result.queued) await c.sync.copySent(peerId, inner);
    return result;
  }

  const previewFor = async (options: AttachmentOptions, group: MediaGroup | null): Promise<Preview | null> =>
    options.thumb ?? (await c.media.uploadPreview(options, group));

  async function sendBlobToRoom(
    room: RoomView,
    roomId: string,
    blob: UploadedBlob,
    size: number,
    options: AttachmentOptions,
  ): Promise<Fields> {
    const rt = replyRef(options.reply);
    const meta: AttachmentInner = {
      ...attachmentRecord(blob, size, options),
      ...chosenId(options),
      origin: homeOf(c.userId),
      ...(rt && { rt }),
      ...sectionOf(roomId, room, options),
    };
    return c.rooms.sendInner(room, meta, { ...blob, meta });
  }

  return {
    async mediaGroupFor(peerId) {
      return isRoomId(peerId) ? roomTag(peerId, await c.getRoom(peerId)) : dmTag(peerId, c.userId);
    },

    async sendAttachment(peerId, bytes, options = {}) {
      if (isRoomId(peerId)) return c.sendRoomAttachment(peerId, bytes, options);
      await assertWelcome(peerId, options);
      const group = dmTag(peerId, c.userId);
      const thumb = await previewFor(options, group);
      const blob = await c.media.uploadFile(bytes, options, group);
      return c.sendUploadedAttachment(peerId, blob, bytes.length, { ...options, thumb, thumbBytes: null });
    },

    async sendUploadedAttachment(peerId, blob, size, options = {}) {
      if (isRoomId(peerId)) {
        const room = await c.getRoom(peerId);
        const thumb = await previewFor(options, roomTag(peerId, room));
        return sendBlobToRoom(room, peerId, blob, size, { ...options, thumb });
      }
      await assertWelcome(peerId, options);
      const thumb = await previewFor(options, dmTag(peerId, c.userId));
      const meta: AttachmentInner = {
        ...attachmentRecord(blob, size, { ...options, thumb }),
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
    },

    async sendRoomAttachment(roomId, bytes, options = {}) {
      const room = await c.getRoom(roomId);
      const group = roomTag(roomId, room);
      const thumb = await previewFor(options, group);
      const blob = await c.media.uploadFile(bytes, options, group);
      return sendBlobToRoom(room, roomId, blob, bytes.length, { ...options, thumb });
    },

    async forwardAttachment(peerId, att, options = null) {
      const forwarded = async (group: MediaGroup | null) =>
        forwardedRecord(await ownCopy(att, group), homeOf(c.userId), options);
      if (isRoomId(peerId)) {
        const room = await c.getRoom(peerId);
        const inner = await forwarded(roomTag(peerId, room));
        return c.rooms.sendInner(room, { ...inner, ...sectionOf(peerId, room, options) });
      }
      await assertWelcome(peerId, att);
      const inner = await forwarded(dmTag(peerId, c.userId));
      const { msgId, delivered, queued, stale } = await sendDirect(peerId, inner);
      return { msgId, delivered, queued, ...(stale && { stale }) };
    },
  } satisfies Partial<MediaMembers>;
}
