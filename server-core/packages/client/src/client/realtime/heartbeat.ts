/** Finds sockets that died without a word, and tells the host whether the link stands. */
import { repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { RealtimeMembers } from './types.ts';

const BEAT_MS = 30_000;

type Needs = Pick<
  Client,
  | '_alive'
  | '_dropDead'
  | '_emit'
  | '_hb'
  | '_hbPongSeen'
  | '_online'
  | '_onlineSince'
  | '_stopHeartbeat'
  | 'ws'
>;
type HeartbeatApi = Pick<
  RealtimeMembers,
  '_startHeartbeat' | '_stopHeartbeat' | '_dropDead' | '_setOnline' | 'connState'
>;

export function heartbeat(c: Needs): HeartbeatApi {
  function beat(): void {
    const { ws } = c;
    if (!ws?.open) return;
    // An old homeserver never answers the application's ping: silence then says nothing.
    if (!c._alive && (ws.pings || c._hbPongSeen)) {
      c._dropDead();
      return;
    }
    c._alive = false;
    try {
      if (ws.pings) ws.ping();
      else ws.send(JSON.stringify({ type: 'ping', t: Date.now() }));
    } catch {
      c._dropDead();
    }
  }

  return {
    _startHeartbeat() {
      c._stopHeartbeat();
      c._hbPongSeen = false;
      c._hb = repeat(BEAT_MS, beat);
    },

    _stopHeartbeat() {
      c._hb?.stop();
      c._hb = null;
    },

    _dropDead() {
      try {
        c.ws?.terminate();
      } catch {
        // Closed already: its down handler has run.
      }
    },

    _setOnline(online) {
      if (online === c._online) return;
      const since = Date.now();
      c._online = online;
      c._onlineSince = since;
      c._emit({ kind: 'conn', online, since });
    },

    connState: () => ({ online: Boolean(c._online && c.ws?.open), since: c._onlineSince ?? 0 }),
  };
}
