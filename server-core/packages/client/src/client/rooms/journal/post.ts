/** Writes texts into a channel: one ciphertext for all readers. */
import { joinedByName } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { attempt } from '../../../util/attempt.ts';
import { pause } from '../../../util/timers.ts';
import { textInner } from '../../messages/text-inner.ts';
import type { Client } from '../../types/client.ts';
import type { RoomView } from '../room-view.ts';
import type { RoomSendResult } from '../send.ts';
import { postMessage } from './post-sealed.ts';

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
  const handOutOnce = joinedByName<void>();

  /** Gives the key to readers who have joined since the last post, so that they can read this one at once. */
  async function handOut(room: RoomView): Promise<void> {
    const granting = handOutOnce(room.id, () => attempt(() => c.rooms.giveKey(room, null)));
    // Many readers, or a homeserver that does not answer, must not hold up the post.
    await Promise.race([granting, pause(HAND_OUT_MS)]);
  }

  return {
    async postChannel(roomId, text, preview, options) {
      const { sec, msgId = randomHex(8), reply, fwd } = options ?? {};
      const parts = textInner(text, { preview, reply, fwd });
      const inner = { ...parts, msgId, sts: c.messages.stamps.of(msgId), ...(sec && { sec }) };
      // The room's view is read before the key: it tells whether the homeserver may know that key.
      let room = await c.getRoom(roomId);
      if (!sec) {
        const { epoch } = await c.rooms.contentKey(room);
        room = { ...room, keyEpoch: epoch };
        await handOut(room);
      }
      await postMessage(c, room, inner);
      await c.rooms.tellOwnOfPost(room, inner, msgId);
      return { roomId, msgId, delivered: true, queued: false, ...(sec && { sec }) };
    },
  };
}
