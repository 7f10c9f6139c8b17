/** The inbox polls beside the live link: slow always, fast while the link is down, at once when rows are missing. */
import { repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { LiveLink } from './types.ts';

const SAFETY_MS = 15_000;
const FAST_MS = 1500;

type PollsApi = Pick<
  LiveLink,
  'startSafetyPoll' | 'startFastPoll' | 'stopFastPoll' | 'readInbox' | 'leaveToInbox'
>;

export const polls = (c: Client): PollsApi => ({
  startSafetyPoll() {
    if (!c.link.isStopped) {
      c.link.safetyPoll ??= repeat(SAFETY_MS, () => c.delivery.drain(), { keepAlive: true });
    }
  },

  startFastPoll() {
    if (!c.link.isStopped) c.link.fastPoll ??= repeat(FAST_MS, () => c.delivery.drain(), { keepAlive: true });
  },

  stopFastPoll() {
    c.link.fastPoll?.stop();
    c.link.fastPoll = null;
  },

  readInbox() {
    void c.delivery.drain();
  },

  leaveToInbox() {
    c.delivery.position.leaveToInbox();
    c.link.readInbox();
  },
});
