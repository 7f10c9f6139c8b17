/** The inbox polls beside the live link: rare while that answers, fast while the link is down, at once when rows are missing. */
import { after, repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { LiveLink } from './types.ts';

const SAFETY_MS = 15_000;
/** Each poll wakes a phone's radio, and the link shows by itself that it stands. */
const RARE_MS = 300_000;
const FAST_MS = 1500;

type PollsApi = Pick<
  LiveLink,
  'startSafetyPoll' | 'startFastPoll' | 'stopFastPoll' | 'readInbox' | 'leaveToInbox'
>;

export const polls = (c: Client): PollsApi => ({
  startSafetyPoll() {
    if (c.link.isStopped) return;
    c.link.safetyPoll?.stop();
    const isProven = c.connState().online && (c.ws?.pings || c.link.answersPings);
    const poll = () => {
      void c.delivery.drain();
      c.link.startSafetyPoll();
    };
    c.link.safetyPoll = after(isProven ? RARE_MS : SAFETY_MS, poll, { keepAlive: true });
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
