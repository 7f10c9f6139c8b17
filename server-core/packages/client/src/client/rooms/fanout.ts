/** Messages to groups without a key of their own: sealed for each participant alone. */
import { AppError, inParallel } from '@tarvesk/basics';
import { attempt } from '../../util/attempt.ts';
import { DEVICES_MAX_AGE_MS } from '../devices/list.ts';
import type { Client } from '../types/client.ts';
import type { Envelope } from '../types/envelope.ts';
import type { Inner } from '../types/inner.ts';

const WORKERS = 6;

export interface RoomFanOut {
  /** Raises when nobody at all can be reached; `missed` are those who can't. */
  envelopesFor(
    roomId: string,
    recipients: readonly string[],
    inner: Inner,
  ): Promise<{ envelopes: Envelope[]; missed: string[] }>;
}

export const roomFanOut = (c: Client): RoomFanOut => ({
  async envelopesFor(roomId, recipients, inner) {
    await attempt(() => c.epoch.ensure());

    const options = { devMaxAgeMs: DEVICES_MAX_AGE_MS, roomId };
    const made = await inParallel(recipients, WORKERS, async (user) => {
      // The others still get the message.
      const sealed = await c.messages.envelopesFor(user, inner, 'room-message', options).catch(() => null);
      return (sealed?.envs ?? []).map((envelope) => ({ ...envelope, roomId }));
    });
    const envelopes = made.flat();
    if (recipients.length > 0 && envelopes.length === 0) {
      throw new AppError('Не удалось зашифровать сообщение ни для одного участника', { code: 'no-device' });
    }
    return { envelopes, missed: recipients.filter((_, n) => made[n]?.length === 0) };
  },
});
