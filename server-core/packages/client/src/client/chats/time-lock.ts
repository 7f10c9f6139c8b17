/** Messages that nobody can open before their time: until then the text lies sealed at the sender's homeserver. */
import { AppError } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { LONGEST_LOCK_MS } from '@tarvesk/wire';
import { sendOrRaise } from '../messages/send.ts';
import type { Client } from '../types/client.ts';
import type { Inner, LinkPreviewCard } from '../types/inner.ts';
import { sendLater, withdrawHeld } from './scheduled.ts';

export interface TimeLockMembers {
  /** Sends a text that opens at `unlockAt`, by the homeserver's clock. The peer sees at once that a message waits. */
  sealTimeLock(
    peerId: string,
    text: string,
    unlockAt: number,
    options?: { preview?: unknown } | null,
  ): Promise<{ msgId: string; unlockAt: number; createdAt: number; schedId: string }>;
  /** Leaves the text sealed for good. `deleteMessage` removes the locked message that the peer sees. */
  cancelTimeLock(msgId: string): Promise<boolean>;
}

const SOONEST_MS = 30_000;

const scheduleId = (msgId: string): string => `tl_${msgId}`;

export function timeLocks(c: Client): TimeLockMembers {
  return {
    async sealTimeLock(peerId, text, unlockAt, options = null) {
      const when = Number(unlockAt) || 0;
      const wait = when - c.nowMs();
      if (wait <= SOONEST_MS) throw new AppError('дата открытия должна быть в будущем', { code: 'bad-time' });
      if (wait > LONGEST_LOCK_MS) throw new AppError('максимальный срок — 15 лет', { code: 'bad-time' });

      const msgId = randomHex(8);
      const createdAt = c.nowMs();
      const preview = options?.preview as LinkPreviewCard | undefined;
      const opening: Inner = { t: 'tl-open', ref: msgId, body: text, ...(preview && { preview }) };
      const id = scheduleId(msgId);
      try {
        const request = { id, at: when, mode: 'time', msgId, timelock: 1, selfBlob: '' } as const;
        const held = await sendLater(c, peerId, opening, request);
        // The peer is told last. Otherwise he could see a locked message that nothing will ever open.
        await sendOrRaise(c, peerId, { t: 'text', body: '', msgId, tl: { u: when, c: createdAt } });
        return { msgId, unlockAt: when, createdAt, schedId: held.id || id };
      } catch (error) {
        // The homeserver must not keep the text: the peer would get it without ever having seen its locked message.
        await withdrawHeld(c, id);
        throw error;
      }
    },

    async cancelTimeLock(msgId) {
      try {
        return await c.cancelScheduled(scheduleId(msgId));
      } catch {
        return false;
      }
    },
  };
}
