/** Brings the live link back after it broke, after sleep, and after a change of network. */
import { after } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { LiveLink, RealtimeMembers } from './types.ts';

const DELAY_MS = 5000;
/** Everybody comes back to a homeserver that was busy or restarted, but not in the same moment. */
const SPREAD_MS = 1000;

export function reconnecting(c: Client) {
  async function connectAgain(): Promise<void> {
    c.link.drop();
    if (c.link.onEvent) await c.connectRealtime(c.link.onEvent);
  }

  return {
    forceReconnect() {
      if (c.link.isStopped) return;
      c.link.stopHeartbeat();
      c.link.startFastPoll();
      c.link.reconnectTimer?.stop();
      c.link.reconnectTimer = null;
      connectAgain().catch(() => {});
    },

    pokeConnection() {
      if (c.link.isStopped) return;
      void c.delivery.drain();
      if (c.ws?.open && (c.ws.pings || c.link.answersPings)) c.link.doubt();
      else c.forceReconnect();
    },

    link: {
      reconnectLater(hasStood = false) {
        if (c.link.isStopped || c.link.reconnectTimer) return;
        const reconnect = async () => {
          c.link.reconnectTimer = null;
          const generation = c.link.generation;
          if (c.serverChoice) await c.server.failOver().catch(() => false);
          // Stopped or connected by someone else while the nodes were asked.
          if (!c.link.isStopped && generation === c.link.generation) await connectAgain();
        };
        c.link.reconnectTimer = after(hasStood ? Math.random() * SPREAD_MS : DELAY_MS, reconnect, {
          keepAlive: true,
        });
      },
    },
  } satisfies Partial<RealtimeMembers> & { link: Partial<LiveLink> };
}
