/** Finds sockets that died without a word, and tells the host whether the link stands. */
import { PING_EVERY_MS } from '@tarvesk/wire';
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { Connection } from './connection.ts';
import type { LiveLink, RealtimeMembers } from './types.ts';

/** A little longer than the pause between the homeserver's own pings: while those come, the device sends none. */
const QUIET_MS = PING_EVERY_MS + 3000;
const BEAT_MS = QUIET_MS / 3;
const ANSWER_MS = 4000;
const ANSWER_TRIPS = 6;
/** The most by which the wait for a ping's answer grows: a slow line may need long for a single large message. */
const MOST_PATIENCE = 16;

export const isAnswered = ({ heardAt, pingedAt }: Connection): boolean => heardAt >= pingedAt;
const newAnswer = ({ after }: Connection) => alarm(after);

export function heartbeat(c: Client) {
  /** By how much the device waits longer than usual for a ping's answer: more with each link that was given up. */
  let patience = 1;
  /** When the link came or went last. */
  let since = 0;

  function dropDead(): void {
    try {
      c.ws?.terminate();
    } catch {
      // The socket is closed already, and its down handler has run.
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
          // Old homeservers never answer the application's ping: then silence says nothing about the line.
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
          // A link that has stood for a while resets the patience. Else each dead line would be noticed later than the
          // last one.
          else if (now - connection.begunAt >= 2 * QUIET_MS) patience = 1;
        });
        // The first ping shows whether the homeserver answers pings at all. If it doesn't, silence says nothing about
        // the line.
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
