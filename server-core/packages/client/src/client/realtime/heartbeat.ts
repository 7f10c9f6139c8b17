/** Finds sockets that died without a word, and tells the host whether the link stands. */
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { Connection } from './connection.ts';
import type { LiveLink, RealtimeMembers } from './types.ts';

/** Three are longer than the homeserver's own pings are apart: while those come, the device sends none. */
const BEAT_MS = 11_000;
const QUIET_MS = 3 * BEAT_MS;
const ANSWER_MS = 4000;
const ANSWER_TRIPS = 6;
/** A slow line may need long for a single large message. */
const MOST_PATIENCE = 16;

export const isAnswered = ({ heardAt, pingedAt }: Connection): boolean => heardAt >= pingedAt;
const newAnswer = ({ after }: Connection) => alarm(after);

export function heartbeat(c: Client) {
  /** Grows with each link that was given up. */
  let patience = 1;
  /** When the link came or went last. */
  let since = 0;

  function dropDead(): void {
    try {
      c.ws?.terminate();
    } catch {
      // Closed already: its down handler has run.
    }
  }

  return {
    connState: () => ({ online: Boolean(c.link.isOnline && c.ws?.open), since }),

    link: {
      doubt() {
        const { ws } = c;
        const { connection } = c.link;
        const answer = connection.own(newAnswer);
        if (!ws?.open || answer.isSet) return;
        connection.pingedAt = performance.now();
        try {
          if (ws.pings) ws.ping();
          else ws.send(JSON.stringify({ type: 'ping', t: Date.now() }));
        } catch {
          dropDead();
          return;
        }
        answer.set(patience * Math.max(ANSWER_MS, ANSWER_TRIPS * (c.net.rttMs ?? 0)), () => {
          if (isAnswered(connection)) patience = 1;
          // An old homeserver never answers the application's ping: silence then says nothing.
          else if (ws.open && (ws.pings || connection.answersPings)) {
            patience = Math.min(2 * patience, MOST_PATIENCE);
            dropDead();
          }
        });
      },

      startHeartbeat() {
        const { connection } = c.link;
        connection.repeat(BEAT_MS, () => {
          const now = performance.now();
          if (now - connection.heardAt >= QUIET_MS) c.link.doubt();
          // While the homeserver's own pings come, nobody asks: the next line that dies would be waited for ever longer.
          else if (now - connection.begunAt >= 2 * QUIET_MS) patience = 1;
        });
        // Until it is known to answer, the inbox is polled often.
        if (!c.ws?.pings) c.link.doubt();
      },

      setOnline(online) {
        if (online === c.link.isOnline) return;
        since = Date.now();
        c.link.isOnline = online;
        c.delivery.emit({ kind: 'conn', online, since });
      },
    },
  } satisfies Partial<RealtimeMembers> & { link: Partial<LiveLink> };
}
