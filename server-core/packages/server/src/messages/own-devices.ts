/** Sends signals between a user's connected devices. They are not stored. */
import { AppError } from '@tarvesk/basics';
import { asText, type Fields } from '@tarvesk/wire';
import type { MessagesNeeds } from './needs.ts';

const MAX_SIGNAL = 4096;

export const createOwnDevices = ({ live, now }: MessagesNeeds) => ({
  /** Returns how many devices have got the signal, without the sender. */
  signalOwnDevices(userId: string, { data, device }: Fields): number {
    if (typeof data !== 'string' || !data) throw new AppError('нужен data', { status: 400 });
    const sender = asText(device) || null;
    const signal = {
      type: 'self-signal',
      device: sender,
      data: data.slice(0, MAX_SIGNAL),
      at: now(),
    } as const;
    return live.notifyOthers(userId, signal, sender);
  },
});
