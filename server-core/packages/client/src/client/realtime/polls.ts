/** Polls the inbox beside the live link: rarely while that answers, fast while it is down, at once when rows are missing. */
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { Connection } from './connection.ts';
import type { LiveLink } from './types.ts';

const SAFETY_MS = 15_000;
/** The pause while the link shows by itself that it stands: each poll wakes a phone's radio. */
const RARE_MS = 300_000;
const FAST_MS = 1500;

const newPoll = ({ after }: Connection) => alarm(after);

export const polls = (c: Client): Pick<LiveLink, 'poll' | 'leaveToInbox'> => ({
  poll(ms = c.link.openedAt ? SAFETY_MS : FAST_MS) {
    const next = c.link.connection.own(newPoll);
    const look = () => {
      void c.delivery.drain();
      if (ms === FAST_MS) c.rooms.lookWithoutLink();
      // A room's homeserver that was restarted may have forgotten to tell others of new posts: rooms are compared now and then.
      if (ms === RARE_MS) c.rooms.lookForNews(0);
      const isProven = c.connState().online && (c.ws?.pings || c.link.connection.answersPings);
      c.link.poll(isProven ? RARE_MS : undefined);
    };
    next.stop();
    next.set(ms, look, { keepAlive: true });
  },

  leaveToInbox(queue) {
    c.delivery.gaps.leave(queue ?? 'feed');
    void c.delivery.drain();
  },
});
