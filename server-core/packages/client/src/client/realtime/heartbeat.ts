/** Finds sockets that died without a word, and tells the host whether the link stands. */
import { repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { LiveLink, RealtimeMembers } from './types.ts';

const BEAT_MS = 30_000;

export function heartbeat(c: Client) {
  function beat(): void {
    const { ws } = c;
    if (!ws?.open) return;
    // An old homeserver never answers the application's ping: silence then says nothing.
    if (!c.link.isAlive && (ws.pings || c.link.answersPings)) {
      c.link.dropDead();
      return;
    }
    c.link.isAlive = false;
    try {
      if (ws.pings) ws.ping();
      else ws.send(JSON.stringify({ type: 'ping', t: Date.now() }));
    } catch {
      c.link.dropDead();
    }
  }

  return {
    connState: () => ({ online: Boolean(c.link.isOnline && c.ws?.open), since: c.link.onlineSince ?? 0 }),

    link: {
      startHeartbeat() {
        c.link.stopHeartbeat();
        c.link.answersPings = false;
        c.link.beatTimer = repeat(BEAT_MS, beat);
      },

      stopHeartbeat() {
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
