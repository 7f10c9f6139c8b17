/** Sends messages again to whoever could not read them, under their old ids: the host of a device that has them drops the repeat. */
import { homeOf } from '@tarvesk/wire';
import { resentRecord } from '../media/record.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentRecord, Inner } from '../types/inner.ts';
import { hasGot, ownCopyOf, sentForm } from './edited-form.ts';
import { type TextParts, textInner } from './text-inner.ts';
import type { SendResult } from './types.ts';

interface ResendOptions {
  /** When it was sent first, ms: it keeps its place in the chat. */
  readonly sts?: number;
}

interface DirectOptions extends ResendOptions {
  /** Also for devices whose homeserver has stored a copy: they could not read it. */
  readonly redeliver?: boolean;
}

type RoomTextOptions = ResendOptions & Pick<TextParts, 'preview' | 'reply' | 'mentions'>;

interface ResentToRoom {
  /** Number of envelopes. */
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
  /** To the one member who asked for it. */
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

/**
 * False for what was written before the peer's keys changed, or before any own device that knows them: they may be the
 * homeserver's.
 */
export async function mayHave(c: Client, peerId: string, { sts = 0 }: Inner): Promise<boolean> {
  await c.messages.targetsFor(peerId);
  const since = c.devices.sharedSince(peerId, c.epoch.isStranger(peerId) ? CLOCKS_MS : undefined);
  const isMoved = c.devices.known(peerId).by === 'moved';
  if (sts === 0) return !isMoved;
  // The change was noted by the device's clock, the message by the homeserver's, which can be set far ahead.
  const writtenAt = sts - c.clockSkewMs();
  // Or back, by who has taken the contact's place: then only the message's own time tells that it is old.
  const earliest = isMoved ? Math.min(sts, writtenAt) : writtenAt;
  return since === 0 || (earliest >= since && writtenAt <= Date.now() + CLOCKS_MS);
}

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
    // Another own device may have written it to somebody else of that name: then its copy says whom the user has compared. An app
    // that names no device has no copies.
    const isDoubtful = c.devices.known(peerId).by === 'moved' && c.deviceId;
    const isKnown = !isDoubtful || (await sentForm(c, peerId, inner.msgId));
    if (isKnown && (await mayHave(c, peerId, inner))) return c.messages.sendObject(peerId, inner, options);
    return { msgId: inner.msgId, delivered: false, queued: false, reason: 'key-changed' };
  }

  async function sendToOne(roomId: string, peerId: string, inner: Inner): Promise<ResentToRoom> {
    const isAny = roomId && peerId && peerId !== c.userId;
    // Without the copy nobody can tell whether he was there, and a homeserver may hide it.
    const copy = isAny && (await ownCopyOf(c, roomId, inner.msgId ?? ''));
    if (!copy || !hasGot(copy, peerId)) return { sent: 0 };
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
