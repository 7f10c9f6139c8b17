/** Brings the live link back after it broke, after sleep, and after a change of network. */
import { after } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { RealtimeMembers } from './types.ts';

const DELAY_MS = 5000;

type Needs = Pick<
  Client,
  | '_alive'
  | '_connGen'
  | '_drainOnce'
  | '_dropWs'
  | '_failoverIfDown'
  | '_onEvent'
  | '_reconnectT'
  | '_rtStop'
  | '_startPolling'
  | '_stopHeartbeat'
  | 'connectRealtime'
  | 'forceReconnect'
  | 'serverChoice'
  | 'ws'
>;

export function reconnecting(
  c: Needs,
): Pick<RealtimeMembers, '_scheduleReconnect' | 'forceReconnect' | 'pokeConnection'> {
  async function connectAgain(): Promise<void> {
    c._dropWs();
    if (c._onEvent) await c.connectRealtime(c._onEvent);
  }

  return {
    _scheduleReconnect() {
      if (c._rtStop || c._reconnectT) return;
      const reconnect = async () => {
        c._reconnectT = null;
        const generation = c._connGen;
        if (c.serverChoice) await c._failoverIfDown().catch(() => false);
        // Stopped or connected by someone else while the nodes were asked.
        if (!c._rtStop && generation === c._connGen) await connectAgain();
      };
      c._reconnectT = after(DELAY_MS, reconnect, { keepAlive: true });
    },

    forceReconnect() {
      if (c._rtStop) return;
      c._stopHeartbeat();
      c._startPolling();
      c._reconnectT?.stop();
      c._reconnectT = null;
      connectAgain().catch(() => {});
    },

    pokeConnection() {
      if (c._rtStop) return;
      void c._drainOnce();
      try {
        if (!c.ws?.open) throw new Error('No open socket');
        c._alive = false;
        c.ws.ping();
      } catch {
        c.forceReconnect();
      }
    },
  };
}
