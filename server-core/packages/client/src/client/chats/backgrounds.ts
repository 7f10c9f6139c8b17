/** Chat backgrounds: a user's own on all devices, and those that a room shows to everybody. */
import { AppError } from '@tarvesk/basics';
import { decryptBlob, encryptBlob } from '@tarvesk/crypto';
import { bytesToHex, hexToBytes } from '@tarvesk/crypto/bytes';
import { type Fields, fieldsOf, homeOf, isFields, nonEmpty, numberOr, textOr } from '@tarvesk/wire';
import type { RoomKey } from '../rooms/keys/sealed-object.ts';
import { isSharedKeyGroup, type RoomView } from '../rooms/room-view.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentRecord } from '../types/inner.ts';
import { type ChatBackground, cleanChatBg } from './background-record.ts';

export interface BackgroundMembers {
  /**
   * Sets the user's background for a chat id, or for all chats with the scope "global". `imgBytes` is the JPEG of a new
   * picture. The host stores the result, and the user's other devices get a "chat-bg" event.
   */
  setChatBg(
    scope: string,
    bg: unknown,
    imgBytes?: Uint8Array | null,
  ): Promise<{ bg: ChatBackground | null; at: number }>;
  fetchChatBgImage(bg: unknown): Promise<Uint8Array | null>;
  /** Sets the background that everybody in the room sees; null removes it. */
  setRoomBg(roomId: string, bg: unknown, imgBytes?: Uint8Array | null): Promise<RoomView>;
  /** The key of the room's picture in hex; null when this device cannot have it. */
  roomBgKey(room: RoomView, bg?: unknown): Promise<string | null>;
  fetchRoomBgImage(room: RoomView, bg?: unknown): Promise<Uint8Array | null>;
}

const MIME = 'image/jpeg';

export function backgrounds(c: Client): BackgroundMembers {
  /**
   * The key that seals the room's picture. Null for a group without a shared key. Once this device holds one, the
   * homeserver can't say that there is none.
   */
  async function roomKey(room: RoomView): Promise<RoomKey | null> {
    return c.rooms.keys.has(room.id) || room.type === 'channel' || isSharedKeyGroup(room)
      ? c.rooms.contentKey(room)
      : null;
  }

  async function uploadForRoom(room: RoomView, bytes: Uint8Array): Promise<Fields> {
    const wrapping = await roomKey(room);
    const { mediaId, key, nonce } = await c.uploadBlob(bytes, MIME);
    // Participants of other homeservers fetch the picture from the homeserver of the user who set it.
    const media = { mediaId, nonce, mime: MIME, size: bytes.length, origin: homeOf(c.userId) };
    if (!wrapping) return { ...media, key };
    const sealed = encryptBlob(hexToBytes(key), hexToBytes(wrapping.hex));
    const ek = {
      epoch: wrapping.epoch,
      ct: bytesToHex(sealed.ciphertext),
      nonce: bytesToHex(sealed.nonce),
    };
    return { ...media, ek };
  }

  const download = (media: Fields): Promise<Uint8Array> =>
    c.fetchAttachment({
      ...media,
      _origin: nonEmpty(media.origin),
      filename: 'bg.jpg',
    } as unknown as AttachmentRecord);

  const pictureOf = (background: unknown): Fields | null => {
    const { type, media } = fieldsOf(background);
    return type === 'img' && isFields(media) ? media : null;
  };

  async function heldKey(room: RoomView, epoch: number): Promise<string | null> {
    await c.ensureChannelKeys(room.id);
    const held = c.rooms.keys.get(room.id, epoch);
    return held ?? (await roomKey(room).catch(() => null))?.hex ?? null;
  }

  return {
    async setChatBg(scope, bg, imgBytes) {
      const wanted: Fields = { ...fieldsOf(bg) };
      if (wanted.type === 'img' && !wanted.media && imgBytes) {
        const blob = await c.uploadBlob(imgBytes, MIME);
        wanted.media = { ...blob, mime: MIME, size: imgBytes.length };
      }
      const chosen = { t: 'chat-bg', scope: String(scope || ''), bg: cleanChatBg(wanted) } as const;
      const change = c.sync.changes.stamp(chosen);
      await c.sync.broadcast(change);
      return { bg: chosen.bg, at: change.at };
    },

    async fetchChatBgImage(bg) {
      const { media } = fieldsOf(bg);
      return isFields(media) ? download(media) : null;
    },

    async setRoomBg(roomId, bg, imgBytes) {
      const room = await c.getRoom(roomId);
      const { type, id, dim, media } = fieldsOf(bg);
      let background: Fields | null = type ? { type: 'preset', id } : null;
      if (type === 'img') {
        const picture = media || (imgBytes && (await uploadForRoom(room, imgBytes)));
        if (!picture) throw new AppError('Нет картинки фона', { code: 'bad-request' });
        background = { type: 'img', dim: numberOr(dim, 0), media: picture };
      }
      return c.setRoomProfile(roomId, { bg: background });
    },

    async roomBgKey(room, bg = null) {
      const media = pictureOf(bg ?? room.bg);
      if (!media) return null;
      if (media.key) return nonEmpty(media.key);
      if (!isFields(media.ek)) return null;
      const { epoch, ct, nonce } = media.ek;
      try {
        const key = await heldKey(room, Number(epoch));
        if (!key) return null;
        return bytesToHex(
          decryptBlob(hexToBytes(key), hexToBytes(textOr(nonce, '')), hexToBytes(textOr(ct, ''))),
        );
      } catch {
        return null;
      }
    },

    async fetchRoomBgImage(room, bg = null) {
      const media = pictureOf(bg ?? room.bg);
      const key = media && (await c.roomBgKey(room, bg));
      return key ? download({ ...media, key }) : null;
    },
  };
}
