/** Sends texts to rooms. The kind of room decides how they travel. */
import { AppError, inParallel } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { type Fields, ownCopyOfPost } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import { DEVICES_MAX_AGE_MS } from '../devices/list.ts';
import { newRootsOf } from '../messages/own-copy.ts';
import { whySealedForNobody } from '../messages/send.ts';
import { type TextParts, textInner } from '../messages/text-inner.ts';
import type { Client } from '../types/client.ts';
import type { Envelope } from '../types/envelope.ts';
import type { Inner, TextInner } from '../types/inner.ts';
import { postMessage } from './journal/post-sealed.ts';
import { assertInside, isSharedKeyGroup, type RoomView, recipientsOf } from './room-view.ts';

export interface RoomSendOptions extends Omit<TextParts, 'preview'> {
  /** The section for the message; empty for the main chat. Absent: the section that the host has open. */
  readonly sec?: string | null;
}

/** The result of a sent message. `delivered`: the room's homeserver has it. */
export type RoomSendResult = {
  readonly roomId: string;
  readonly msgId: string;
  readonly recipients?: number;
  readonly delivered: true;
  readonly queued: false;
  readonly gk?: true;
  readonly sec?: string;
} & Fields;

export interface RoomSendMembers {
  sendToRoom(
    roomId: string,
    text: string,
    preview?: unknown,
    options?: RoomSendOptions | null,
  ): Promise<RoomSendResult>;
  /** Sends a message under an id that the host has chosen. If the host sends it again, receivers still show it once. */
  sendRoomWithId(
    roomId: string,
    msgId: string,
    text: string,
    preview?: unknown,
    options?: RoomSendOptions | null,
  ): Promise<RoomSendResult>;
}

export interface RoomSending {
  /**
   * Seals a message for each member of a group that shares no key. `missed` are the members who can't be reached; it
   * raises when that is everybody. A new message (`isNew`) is sealed at once for the devices that are known here.
   * `isReadable` then asks whether a member has other devices by now.
   */
  envelopesFor(
    roomId: string,
    recipients: readonly string[],
    inner: Inner,
    isNew?: boolean,
  ): Promise<{ envelopes: Envelope[]; missed: string[]; isReadable(user: string): Promise<boolean> }>;
  /** Gives the user's other devices a copy of his message. The room's homeserver sends it to the other members only. */
  tellOwnOfPost(room: RoomView, inner: Inner, msgId: string, readers?: readonly string[]): Promise<void>;
  /** Sends a message of any kind to a group. `extra` is added to the result. */
  sendInner(room: RoomView, inner: Inner, extra?: object): Promise<RoomSendResult>;
}

const WORKERS = 6;

export function roomSending(c: Client): RoomSendMembers & { rooms: RoomSending } {
  async function sendToEach(room: RoomView, inner: Inner, recipients: readonly string[]): Promise<void> {
    const { envelopes, missed, isReadable } = await c.rooms.envelopesFor(room.id, recipients, inner, true);
    await c.rooms.post('send', { roomId: room.id, envelopes });
    await c.rooms.owe(room.id, missed, inner);
    // New devices of the members are looked for after the message has left. One question for each member would delay
    // it.
    void inParallel(recipients, WORKERS, async (user) => {
      if (await isReadable(user)) return;
      const sent = await c.rooms.sendToMember(room.id, user, inner).catch(() => 0);
      if (sent === 0) await c.rooms.owe(room.id, [user], inner);
    });
  }

  async function sendText(
    roomId: string,
    chosenId: string | null,
    text: string,
    preview: unknown,
    options: RoomSendOptions | null,
  ): Promise<RoomSendResult> {
    const msgId = chosenId || randomHex(8);
    // The time of writing is noted before the first request. Without a network the host may send the message hours
    // later, and it keeps that time.
    const sts = c.messages.stamps.of(msgId);
    const chosen = c.rooms.chosenSection(roomId, options);
    const room = await c.getRoom(roomId);
    const sec = c.rooms.sectionFor(room, chosen);
    const { mentions, fwd, reply, silent } = options ?? {};
    if (room.type === 'channel') {
      return c.postChannel(roomId, text, preview, { ...(sec && { sec }), msgId, reply, fwd });
    }

    const inner: TextInner = {
      ...textInner(text, { preview, mentions, fwd, silent, reply }),
      msgId,
      sts,
      ...(sec && { sec }),
    };
    return c.rooms.sendInner(room, inner);
  }

  return {
    sendToRoom: (roomId, text, preview, options = null) => sendText(roomId, null, text, preview, options),

    sendRoomWithId: (roomId, msgId, text, preview, options = null) =>
      c.messages.whileSending(msgId, () => sendText(roomId, msgId, text, preview, options)),

    rooms: {
      async envelopesFor(roomId, recipients, inner, isNew = false) {
        await attempt(() => c.epoch.ensure());

        const options = { devMaxAgeMs: DEVICES_MAX_AGE_MS, roomId, isNew };
        const made = await inParallel(recipients, WORKERS, (user) =>
          // If the message can't be sealed for one member, the others still get it.
          c.messages.envelopesFor(user, inner, options).catch(() => null),
        );
        const envelopes = made.flatMap((sealed) => sealed?.envs ?? []);
        if (recipients.length > 0 && envelopes.length === 0) {
          const mayPassLater = recipients.some((user) => whySealedForNobody(c, user) === 'offline');
          throw new AppError('Не удалось зашифровать сообщение ни для одного участника', {
            code: mayPassLater ? 'offline' : 'no-device',
          });
        }
        return {
          envelopes,
          missed: recipients.filter((_, n) => !made[n]?.envs.length),
          isReadable: async (user) => (await made[recipients.indexOf(user)]?.isReadable?.()) ?? true,
        };
      },

      async tellOwnOfPost(room, inner, id, readers) {
        // The copy's id follows from that of the message. So a repeated copy counts once, and a device that deletes the
        // message can name the copy.
        const msgId = isSharedKeyGroup(room) || room.type === 'channel' ? ownCopyOfPost(id) : id;
        const noted = readers && { readers, ...newRootsOf(c, readers) };
        const copy = { t: 'sync-sent', roomId: room.id, inner, ...noted } as const;
        await c.sync.broadcast(copy, { roomId: room.id, msgId });
      },

      async sendInner(room, inner, extra = {}) {
        assertInside(room, c.userId);
        const recipients = recipientsOf(room, c.userId);
        const msgId = inner.msgId || randomHex(8);
        inner.msgId = msgId;
        const isShared = isSharedKeyGroup(room);
        inner.sts ||= c.messages.stamps.of(msgId);
        if (isShared) {
          await postMessage(c, room, inner);
        } else {
          await sendToEach(room, inner, recipients);
        }
        await c.rooms.tellOwnOfPost(room, inner, msgId, isShared ? undefined : recipients);
        const result = {
          roomId: room.id,
          msgId,
          recipients: recipients.length,
          delivered: true,
          queued: false,
        } as const;
        return { ...extra, ...result, ...(isShared && { gk: true }) };
      },
    },
  };
}
