/** The inbox polls beside the live link: rare while that answers, fast while the link is down, at once when rows are missing. */
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { Connection } from './connection.ts';
import type { LiveLink } from './types.ts';

const SAFETY_MS = 15_000;
/** Each poll wakes a phone's radio, and the link shows by itself that it stands. */
const RARE_MS = 300_000;
const FAST_MS = 1500;
const HOLDS_PROCESS = { keepAlive: true };

type PollsApi = Pick<LiveLink, 'startSafetyPoll' | 'startFastPoll' | 'stopFastPoll' | 'leaveToInbox'>;

const newPolls = ({ after }: Connection) => ({ safety: alarm(after), fast: alarm(after) });

export function polls(c: Client): PollsApi {
  const present = () => c.link.connection.own(newPolls);

  return {
    startSafetyPoll() {
      const { safety } = present();
      const isProven = c.connState().online && (c.ws?.pings || c.link.connection.answersPings);
      const poll = () => {
        void c.delivery.drain();
        // What a room's home had yet to tell other homeservers when it ended, nobody tells any more.
        if (isProven) c.rooms.lookForNews(0);
        c.link.startSafetyPoll();
      };
      safety.stop();
      safety.set(isProven ? RARE_MS : SAFETY_MS, poll, HOLDS_PROCESS);
    },

    startFastPoll() {
      const { fast } = present();
      const poll = () => {
        void c.delivery.drain();
        c.rooms.lookWithoutLink();
        c.link.startFastPoll();
      };
      fast.set(FAST_MS, poll, HOLDS_PROCESS);
    },

    stopFastPoll: () => present().fast.stop(),

    leaveToInbox(queue) {
      c.delivery.position.leaveToInbox(queue);
      void c.delivery.drain();
    },
  };
}
