/** Sends a message again to devices that could not read it. It keeps its id, so that a device that has it shows it once. */
import { homeOf } from '@tarvesk/wire';
import { resentRecord } from '../media/record.ts';
import { errorCode } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentRecord, Inner } from '../types/inner.ts';
import { hasGot, mayHave, ownCopyOf } from './own-copy.ts';
import { type TextParts, textInner } from './text-inner.ts';
import type { SendResult } from './types.ts';

interface ResendOptions {
  /** When the message was first sent, in ms. It keeps this place in the chat. */
  readonly sts?: number;
}

interface DirectOptions extends ResendOptions {
  /** Sends the message also to devices that have got a copy already, since they could not read it. */
  readonly redeliver?: boolean;
}

type RoomTextOptions = ResendOptions & Pick<TextParts, 'preview' | 'reply' | 'mentions'>;

interface ResentToRoom {
  /** How many envelopes were sent. */
  readonly sent: number;
  readonly msgId?: string;
}

export interface ResendingMembers {
  resendText(
    peerId: string,
    msgId: string,
    body: string,
    preview?: unknown,
    options?: DirectOptions | null,
  ): Promise<SendResult>;
  /** Null: the attachment names no file. */
  resendAtt(
    peerId: string,
    msgId: string,
    att: AttachmentRecord,
    options?: DirectOptions | null,
  ): Promise<SendResult | null>;
  /** Sends a group's text again to the one member who asked for it. */
  resendRoomText(
    roomId: string,
    peerId: string,
    msgId: string,
    body: string,
    options?: RoomTextOptions | null,
  ): Promise<ResentToRoom>;
  resendRoomAtt(
    roomId: string,
    peerId: string,
    msgId: string,
    att: AttachmentRecord,
    options?: ResendOptions | null,
  ): Promise<ResentToRoom>;
}

const sentAt = (options: ResendOptions | null): { sts?: number } =>
  Number(options?.sts) > 0 ? { sts: Number(options?.sts) } : {};

export function resending(c: Client): ResendingMembers {
  /** Null: the attachment names no file. */
  function recordOf(
    msgId: string,
    att: AttachmentRecord | null,
    options: ResendOptions | null,
  ): (Inner & { msgId: string }) | null {
    if (!att?.mediaId) return null;
    return { ...resentRecord(att, homeOf(c.userId)), msgId, ...sentAt(options) };
  }

  async function sendAgain(
    peerId: string,
    inner: Inner & { msgId: string },
    options: DirectOptions | null,
  ): Promise<SendResult> {
    const reason = await mayHave(c, peerId, inner).then((may) => (may ? null : 'key-changed'), errorCode);
    if (!reason) return c.messages.sendObject(peerId, inner, options);
    return { msgId: inner.msgId, delivered: false, queued: false, reason };
  }

  async function sendToOne(roomId: string, peerId: string, inner: Inner): Promise<ResentToRoom> {
    const isAny = roomId && peerId && peerId !== c.userId;
    // Only the own copy tells whether the member was there when the message was written.
    const copy = isAny && (await ownCopyOf(c, roomId, inner.msgId ?? ''));
    if (!copy || !hasGot(copy, peerId) || !(await mayHave(c, peerId, inner, roomId))) return { sent: 0 };
    const sent = await c.rooms.sendToMember(roomId, peerId, inner);
    return sent > 0 ? { sent, msgId: inner.msgId } : { sent };
  }

  return {
    resendText(peerId, msgId, body, preview, options = null) {
      const inner = { ...textInner(String(body), { preview }), msgId, ...sentAt(options) };
      return sendAgain(peerId, inner, options);
    },

    async resendAtt(peerId, msgId, att, options = null) {
      const inner = recordOf(msgId, att, options);
      return inner && sendAgain(peerId, inner, options);
    },

    resendRoomText(roomId, peerId, msgId, body, options = null) {
      const { preview, reply, mentions } = options ?? {};
      const inner = textInner(String(body), { preview, reply, mentions });
      return sendToOne(roomId, peerId, { ...inner, msgId, ...sentAt(options) });
    },

    async resendRoomAtt(roomId, peerId, msgId, att, options = null) {
      const inner = recordOf(msgId, att, options);
      return inner ? sendToOne(roomId, peerId, inner) : { sent: 0 };
    },
  };
}
