/** Finds sockets that died without a word, and tells the host whether the link stands. */
import { alarm, repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { LiveLink, RealtimeMembers } from './types.ts';

/** Three are longer than the homeserver's own pings are apart: while those come, the device sends none. */
const BEAT_MS = 11_000;
const QUIET_BEATS = 3;
const ANSWER_MS = 4000;
const ANSWER_TRIPS = 6;
/** A slow line may need long for a single large message. */
const MOST_PATIENCE = 16;

export function heartbeat(c: Client) {
  const answer = alarm();
  let quiet = 0;
  /** Grows with each link that was given up. */
  let patience = 1;

  function beat(): void {
    quiet = c.link.isAlive ? 0 : quiet + 1;
    c.link.isAlive = false;
    if (quiet >= QUIET_BEATS) c.link.doubt();
  }

  return {
    connState: () => ({ online: Boolean(c.link.isOnline && c.ws?.open), since: c.link.onlineSince ?? 0 }),

    link: {
      doubt() {
        const { ws } = c;
        if (!ws?.open || answer.isSet) return;
        c.link.isAlive = false;
        try {
          if (ws.pings) ws.ping();
          else ws.send(JSON.stringify({ type: 'ping', t: Date.now() }));
        } catch {
          c.link.dropDead();
          return;
        }
        answer.set(patience * Math.max(ANSWER_MS, ANSWER_TRIPS * (c.net.rttMs ?? 0)), () => {
          if (c.link.isAlive) patience = 1;
          // An old homeserver never answers the application's ping: silence then says nothing.
          else if (ws === c.ws && (ws.pings || c.link.answersPings)) {
            patience = Math.min(2 * patience, MOST_PATIENCE);
            c.link.dropDead();
          }
        });
      },

      startHeartbeat() {
        c.link.stopHeartbeat();
        c.link.answersPings = false;
        quiet = 0;
        c.link.beatTimer = repeat(BEAT_MS, beat);
        // Until it is known to answer, the inbox is polled often.
        if (!c.ws?.pings) c.link.doubt();
      },

      stopHeartbeat() {
        answer.stop();
        c.link.beatTimer?.stop();
        c.link.beatTimer = null;
      },

      dropDead() {
        try {
          c.ws?.terminate();
        } catch {
          // Closed already: its down handler has run.
        }
      },

      setOnline(online) {
        if (online === c.link.isOnline) return;
        const since = Date.now();
        c.link.isOnline = online;
        c.link.onlineSince = since;
        c.delivery.emit({ kind: 'conn', online, since });
      },
    },
  } satisfies Partial<RealtimeMembers> & { link: Partial<LiveLink> };
}
