/** Writes texts into a channel: one ciphertext for all readers. */
import { randomHex } from '@tarvesk/crypto/bytes';
import { CLIENT } from '@tarvesk/wire';
import { isManager } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import { pause } from '../../../util/timers.ts';
import { textInner } from '../../messages/text-inner.ts';
import type { Client } from '../../types/client.ts';
import { NO_CHANNEL_KEY } from '../keys/origin.ts';
import type { RoomKey } from '../keys/sealed-object.ts';
import type { RoomView } from '../room-view.ts';
import type { RoomSendResult } from '../send.ts';
import { postSealed } from './post-sealed.ts';

const HAND_OUT_MS = 2000;

export interface ChannelPostMembers {
  postChannel(
    roomId: string,
    text: string,
    preview?: unknown,
    options?: { sec?: string | null; msgId?: string; reply?: unknown; fwd?: unknown } | null,
  ): Promise<RoomSendResult>;
}

export function channelPosting(c: Client): ChannelPostMembers {
  /** Room id to the grants that are on their way. */
  const handingOut = new Map<string, Promise<unknown>>();

  async function keyToPostWith(room: RoomView): Promise<RoomKey> {
    const key = await c.rooms.rootKey(room);
    if (key) return key;
    if (!isManager(room, c.userId)) throw new Error(NO_CHANNEL_KEY);
    const { epoch } = await c.rotateChannel(room.id);
    const hex = c.rooms.keys.get(room.id, epoch);
    if (!hex) throw new Error('Не удалось перевыпустить ключ канала');
    return { epoch, hex };
  }

  /** Whoever joined since the last post can read this one at once. */
  async function handOut(room: RoomView, { epoch }: RoomKey): Promise<void> {
    const granting =
      handingOut.get(room.id) ??
      attempt(() => c.rooms.giveKey({ ...room, keyEpoch: epoch }, null)).then(() =>
        handingOut.delete(room.id),
      );
    handingOut.set(room.id, granting);
    // Many readers, or a homeserver that does not answer, must not hold up the post.
    await Promise.race([granting, pause(HAND_OUT_MS)]);
  }

  return {
    async postChannel(roomId, text, preview, options) {
      const { sec, msgId = randomHex(8), reply, fwd } = options ?? {};
      const parts = textInner(text, { preview, reply, fwd });
      const inner = { ...parts, msgId, sts: c.nowMs(), ...(sec && { sec }) };
      const post = async (key: RoomKey, more?: object) => {
        const sealed = await c.rooms.sealPost(roomId, key, inner);
        return c._post(`${CLIENT}rooms/channel/post`, { roomId, msgId, ...sealed, ...more });
      };

      // The view comes first: it tells whether the homeserver may know the keys.
      const room = await c.getRoom(roomId);
      if (!sec) {
        const key = await keyToPostWith(room);
        await handOut(room, key);
        await post(key);
        return { roomId, msgId };
      }
      await postSealed(c, room, sec, async (current) => {
        c.rooms.assertMayPost(current, sec);
        const { sk, ...key } = await c.rooms.contentKey(current, sec);
        return post(key, { sec, sk });
      });
      return { roomId, msgId, sec };
    },
  };
}
