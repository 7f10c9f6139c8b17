/** Brings the live link back after it broke, after sleep, and after a change of network. */
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { Connection } from './connection.ts';
import type { LiveLink, RealtimeMembers } from './types.ts';

/** Connections begin at least so long after each other. If the lost one is older than this, the next begins at once. */
const APART_MS = 5000;
/** After a restart of the homeserver all devices come back, spread over this time. */
const SPREAD_MS = 1000;

/** A connection that began within this time is not replaced: a phone that wakes tells its apps in several ways at once. */
const JUST_BEGUN_MS = 1000;

const newNext = ({ after }: Connection) => alarm(after);

export function reconnecting(c: Client) {
  /** Hosts may ask for a new connection before they have connected, or after they have disconnected: then nothing happens. */
  const isConnected = (): boolean => Boolean(c.link.onEvent) && !c.link.connection.isOver;

  return {
    forceReconnect() {
      if (isConnected() && c.link.onEvent) c.connectRealtime(c.link.onEvent).catch(() => {});
    },

    pokeConnection() {
      if (!isConnected()) return;
      void c.delivery.drain();
      if (c.ws?.open && (c.ws.pings || c.link.connection.answersPings)) c.link.doubt();
      else if (performance.now() - c.link.connection.begunAt > JUST_BEGUN_MS) c.forceReconnect();
    },

    link: {
      lineIsBack() {
        if (isConnected() && !c.link.openedAt) c.forceReconnect();
      },

      reconnectLater() {
        const { connection } = c.link;
        const reconnect = async () => {
          if (c.serverChoice) await c.server.failOver().catch(() => false);
          // The host may have disconnected or connected anew while the nodes were asked.
          if (!connection.isOver) c.forceReconnect();
        };
        const waitMs = connection.begunAt + APART_MS - performance.now();
        const ms = Math.max(waitMs, Math.random() * SPREAD_MS);
        connection.own(newNext).set(ms, reconnect, { keepAlive: true });
      },
    },
  } satisfies Partial<RealtimeMembers> & { link: Partial<LiveLink> };
}
