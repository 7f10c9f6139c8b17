/** Texts that the homeserver sends later, sealed now: at a time, or when the peer comes online. */
import { AppError } from '@tarvesk/basics';
import { sealJSON } from '@tarvesk/crypto';
import { randomHex } from '@tarvesk/crypto/bytes';
import { CLIENT, isFields, listOf, mayPassLater, nonEmpty, numberOr, textOr } from '@tarvesk/wire';
import { whySealedForNobody } from '../messages/send.ts';
import { type TextParts, textInner } from '../messages/text-inner.ts';
import type { Client } from '../types/client.ts';
import type { Envelope } from '../types/envelope.ts';
import type { Inner, TextInner } from '../types/inner.ts';

const CANCEL_PATH = `${CLIENT}schedule/cancel`;

export type ScheduleMode = 'time' | 'online';

interface ScheduleOptions extends Pick<TextParts, 'silent' | 'preview' | 'reply'> {
  /** When to send, ms. In mode "online": when at the latest. */
  readonly at?: number | null;
  readonly mode?: ScheduleMode;
  readonly msgId?: string | null;
  /** Replaces the user's scheduled text with this id. */
  readonly id?: string | null;
}

interface ScheduledText {
  readonly id: string;
  readonly at: number;
  readonly mode: string;
  readonly peer: string | null;
  readonly roomId: string | null;
  readonly msgId: string | null;
  readonly createdAt: number;
  /** Empty when this device cannot open it. */
  readonly text: string;
  readonly silent: boolean;
}

export interface ScheduledMembers {
  /** The homeserver sends it, also when this device is off. */
  scheduleText(
    peerId: string,
    text: string,
    options?: ScheduleOptions,
  ): Promise<{ id: string; msgId: string; at: number; mode: string }>;
  listScheduled(): Promise<ScheduledText[]>;
  cancelScheduled(id: string): Promise<boolean>;
}

/** What the homeserver holds for one message: the peer's envelopes, and the copy for the own devices. */
export async function heldEnvelopes(
  c: Client,
  peerId: string,
  inner: Inner,
  unstamped = false,
): Promise<{ msgId: string; envelopes: Envelope[] }> {
  const { msgId, envs } = await c.messages.envelopesFor(peerId, inner, 'message', { unstamped });
  if (envs.length === 0)
    throw new AppError('не удалось зашифровать', { code: whySealedForNobody(c, peerId) });
  const own = c.sync.envelope(
    { t: 'sync-sent', to: peerId, sched: true, inner },
    { ...c.sync.spOf(peerId), msgId },
  );
  return { msgId, envelopes: own ? [...envs, { ...own, sched: 1 }] : envs };
}

/** Nobody knows when these are opened: their keys outlive the others. */
export function holdKeys(c: Client, peerId: string, envelopes: readonly Envelope[], at: number): void {
  for (const id of new Set(envelopes.map(({ ek }) => ek?.id))) if (id) c.epoch.hold(c.userId, id, at, peerId);
  c.delivery.track({});
}

/** What the user was told to have failed must not be sent. Only the answer may have been lost. */
export async function withdrawHeld(c: Client, id: string): Promise<void> {
  try {
    await c.cancelScheduled(id);
  } catch (error) {
    if (mayPassLater(error)) await c.net.outbox.add({ path: CANCEL_PATH, body: { id } });
  }
}

export function scheduledTexts(c: Client): ScheduledMembers {
  return {
    async scheduleText(peerId, text, options = {}) {
      const { at, mode = 'time', silent = false, preview, msgId: chosen, id, reply } = options;
      const when = Number(at) || 0;
      const isTimed = mode === 'time';
      if (isTimed && when <= c.nowMs())
        throw new AppError('время отправки должно быть в будущем', { code: 'bad-time' });
      const inner: TextInner = {
        ...textInner(text, { preview, silent, reply }),
        ...(chosen && { msgId: chosen }),
        ...(isTimed && { sts: when }),
      };
      // The time of writing would put it among messages that are weeks old by then.
      const { msgId, envelopes } = await heldEnvelopes(c, peerId, inner, !isTimed);
      const key = c.sync.key();
      const note = { kind: 'text', text, peer: peerId, at: when, mode, silent, msgId };
      const ownId = id || randomHex(8);
      const held = await c
        ._post(`${CLIENT}schedule`, {
          id: ownId,
          at: when,
          mode,
          peer: peerId,
          msgId,
          envelopes,
          selfBlob: key ? sealJSON(key, note) : '',
        })
        .catch(async (error: unknown) => {
          // Scheduled again it would go out twice, unless it replaces the text that it was to replace before.
          if (!id && mayPassLater(error)) await withdrawHeld(c, ownId);
          throw error;
        });
      const sendAt = numberOr(held.at, when);
      holdKeys(c, peerId, envelopes, sendAt);
      return { id: textOr(held.id, ''), msgId, at: sendAt, mode: textOr(held.mode, mode) };
    },

    async listScheduled() {
      const { items } = await c._get(`${CLIENT}scheduled`);
      return listOf(items)
        .filter(isFields)
        .map((item) => {
          const note = c.sync.open(item.selfBlob) ?? {};
          return {
            id: textOr(item.id, ''),
            at: numberOr(item.at, 0),
            mode: textOr(item.mode, 'time'),
            // The homeserver could show the text under another name.
            peer: nonEmpty(note.peer) ?? nonEmpty(item.peer),
            roomId: nonEmpty(item.roomId),
            msgId: nonEmpty(note.msgId) ?? nonEmpty(item.msgId),
            createdAt: numberOr(item.createdAt, 0),
            text: textOr(note.text, ''),
            silent: Boolean(note.silent),
          };
        });
    },

    async cancelScheduled(id) {
      const { ok } = await c._post(CANCEL_PATH, { id });
      return Boolean(ok);
    },
  };
}
