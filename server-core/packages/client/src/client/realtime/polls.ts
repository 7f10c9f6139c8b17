/** Polls the inbox beside the live link: slowly while that stands, fast while it is down, at once when rows are missing. */
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { Connection } from './connection.ts';
import type { LiveLink } from './types.ts';

const SAFETY_MS = 15_000;
const FAST_MS = 1500;

const newPoll = ({ after }: Connection) => alarm(after);

export const polls = (c: Client): Pick<LiveLink, 'poll' | 'leaveToInbox'> => ({
  poll() {
    const next = c.link.connection.own(newPoll);
    const isDown = !c.link.openedAt;
    const look = () => {
      void c.delivery.drain();
      if (isDown) c.rooms.lookWithoutLink();
      c.link.poll();
    };
    next.stop();
    next.set(isDown ? FAST_MS : SAFETY_MS, look, { keepAlive: true });
  },

  leaveToInbox(queue) {
    c.delivery.gaps.leave(queue ?? 'feed');
    void c.delivery.drain();
  },
});
