/** Starts, replaces and stops the live link. */
import { LIVE_PATH, withQuery } from '@tarvesk/wire';
import { openSocket } from '#socket';
import { pause } from '../../util/timers.ts';
import { askAgain } from '../devices/known.ts';
import type { Client } from '../types/client.ts';
import { newConnection } from './connection.ts';
import type { LiveLink, RealtimeMembers, SocketHandlers } from './types.ts';

const DEVICE_CHECK_MS = 3000;
const GROUP_KEYS_MS = 8000;
/** How often all rooms are compared with their homeservers. One that was stopped may never have told of its last posts. */
const ROOMS_MS = 300_000;
const PREPARING_MS = 5000;

const ignore = (): void => {};

export function connecting(c: Client) {
  /** The address holds the token: never log it. */
  function address(): string {
    return withQuery(`${c.baseUrl.replace(/^http/, 'ws')}${LIVE_PATH}`, {
      token: c.token ?? '',
      since: c.delivery.firstWanted(),
      device: c.deviceId || null,
      ack: c.delivery.acknowledges() ? 1 : null,
      warnings: 1,
      pictures: 1,
    });
  }

  const handlers: SocketHandlers = {
    open() {
      c.link.openedAt = performance.now();
      c.net.settleTimeout();
      c.link.poll();
      c.link.startHeartbeat();
      c.link.setOnline(true);
      c.rooms.connected();
      c.link.connection.after(GROUP_KEYS_MS, () => c.gkHealAll());
      c.link.connection.repeat(ROOMS_MS, () => c.rooms.lookForNews(0));
    },
    message(data) {
      c.link.connection.heardAt = performance.now();
      c.link.handleFrame(data);
    },
    pong() {
      c.link.connection.heardAt = performance.now();
    },
    down() {
      c.link.openedAt = undefined;
      c.link.setOnline(false);
      goOnWithout();
    },
  };

  function goOnWithout(): void {
    c.link.poll();
    c.link.reconnectLater();
  }

  function beginConnection(): void {
    c.delivery.markConnecting();
    c.duties.start();
    c.devices.reannounce();
    c.link.connection.after(DEVICE_CHECK_MS, () => c.ensureDeviceListed());
    // The list of own devices is read anew, with the bundle that was just announced.
    askAgain(c, c.userId);
    // The inbox is polled until the socket opens. Some networks let no socket through, and a dead line shows late.
    c.link.poll();
    c.delivery.gaps.reconnect();
    if (c._cursorFrozen) void c.delivery.drain();
  }

  function discardSocket(): void {
    const { ws } = c;
    c.ws = null;
    c.link.openedAt = undefined;
    try {
      ws?.discard();
    } catch {
      // The old socket is of no use any more, whatever state it was in.
    }
  }

  return {
    ws: null,

    async connectRealtime(onEvent) {
      c.link.connection.end();
      if (c.link.visit.isOver || onEvent !== c.link.onEvent) {
        c.link.visit.end();
        c.link.visit = newConnection();
        // A host with a new listener has to hear that its login has ended, even if the old listener was told.
        c.net.isAuthLost = false;
      }
      const connection = newConnection();
      c.link.connection = connection;
      c.link.onEvent = onEvent;
      c.account.readPrivacy().catch(ignore);
      const prepared = c.link.prepareLogin();
      // Only a fresh login waits for all these answers. Others wait a few seconds: on a dead line the live link would
      // not be tried for minutes.
      await (c.delivery.position.isFreshLogin ? prepared : Promise.race([prepared, pause(PREPARING_MS)]));
      if (connection.isOver) return undefined;

      c.delivery.unhandled.repeat();
      beginConnection();
      c._log(
        `[sync] подключение: since=${c.delivery.firstWanted()} (cursor=${c.cursor}, ack=${c.ackSeq ?? '-'}) ` +
          `device=${c.deviceId ?? '-'} ack-режим=${c.delivery.acknowledges() ? 1 : 0}`,
      );
      // This fresh login doesn't know yet where the feed ends. Over the live link the homeserver would send the
      // account's whole past.
      if (c.delivery.position.isFreshLogin) {
        goOnWithout();
        return undefined;
      }
      try {
        c.ws = openSocket(address(), handlers);
        connection.onEnd(discardSocket);
        return c.ws;
      } catch {
        goOnWithout();
        return undefined;
      }
    },

    disconnectRealtime() {
      c.link.connection.end();
      c.link.visit.end();
    },

    link: {
      connection: newConnection(),
      visit: newConnection(),
    },
  } satisfies Partial<RealtimeMembers> & { link: Partial<LiveLink> };
}
