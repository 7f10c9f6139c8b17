/** Starts, replaces and stops the live link. */
import { LIVE_PATH, withQuery } from '@tarvesk/wire';
import { openSocket } from '#socket';
import { after, alarm } from '../../util/timers.ts';
import { askAgain } from '../devices/known.ts';
import type { Client } from '../types/client.ts';
import type { LiveLink, RealtimeMembers, SocketHandlers } from './types.ts';

const DEVICE_CHECK_MS = 3000;
const GROUP_KEYS_MS = 8000;
/** A link that breaks sooner may do so again. */
const STOOD_MS = 20_000;

const ignore = (): void => {};

export function connecting(c: Client) {
  const groupKeys = alarm();
  let openedAt = Number.POSITIVE_INFINITY;

  /** Holds the token: never log it. */
  function address(): string {
    return withQuery(`${c.baseUrl.replace(/^http/, 'ws')}${LIVE_PATH}`, {
      token: c.token ?? '',
      since: c.delivery.firstWanted(),
      device: c.deviceId || null,
      ack: c.delivery.acknowledges() ? 1 : null,
    });
  }

  const handlers: SocketHandlers = {
    open() {
      openedAt = performance.now();
      c.link.stopFastPoll();
      c.link.isAlive = true;
      c.link.startHeartbeat();
      c.link.setOnline(true);
      c.rooms.connected();
      groupKeys.stop();
      groupKeys.set(GROUP_KEYS_MS, () => (c.link.isStopped ? undefined : c.gkHealAll()));
    },
    message(data) {
      c.link.isAlive = true;
      c.link.handleFrame(data);
    },
    pong() {
      c.link.isAlive = true;
    },
    down() {
      c.link.stopHeartbeat();
      c.link.setOnline(false);
      const hasStood = performance.now() - openedAt > STOOD_MS;
      openedAt = Number.POSITIVE_INFINITY;
      goOnWithout(hasStood);
    },
  };

  function goOnWithout(hasStood = false): void {
    if (c.link.isStopped) return;
    c.link.startFastPoll();
    c.link.reconnectLater(hasStood);
  }

  function beginConnection(): void {
    c.delivery.markConnecting();
    c.devices.reannounce();
    after(DEVICE_CHECK_MS, () => (c.link.isStopped ? false : c.ensureDeviceListed()));
    // Own devices must see the bundle that was just announced again.
    askAgain(c, c.userId);
    void c.net.outbox.flush();
    void c.rooms.sendOwed();
    c.link.startSafetyPoll();
    c.link.drop();
    c.delivery.position.reconnect();
    if (c._cursorFrozen) c.link.readInbox();
  }

  return {
    ws: null,

    async connectRealtime(onEvent) {
      const generation = ++c.link.generation;
      c.link.isStopped = false;
      c.link.onEvent = onEvent;
      c.account.readPrivacy().catch(ignore);
      c.link.burst = 0;
      await c.link.prepareLogin();
      if (generation !== c.link.generation) return undefined;

      c.delivery.repeatUnhandled();
      c.epoch.start().catch(ignore);
      beginConnection();
      c._log(
        `[sync] подключение: since=${c.delivery.firstWanted()} (cursor=${c.cursor}, ack=${c.ackSeq ?? '-'}) ` +
          `device=${c.deviceId ?? '-'} ack-режим=${c.delivery.acknowledges() ? 1 : 0}`,
      );
      // Nobody could say where the feed ends: the homeserver would send the whole past of the account.
      if (c.delivery.position.isFreshLogin) {
        goOnWithout();
        return undefined;
      }
      try {
        c.ws = openSocket(address(), handlers);
        c.link.isAlive = true;
        return c.ws;
      } catch {
        goOnWithout();
        return undefined;
      }
    },

    disconnectRealtime() {
      c.link.isStopped = true;
      c.link.generation++;
      c.epoch.stop();
      c.link.stopFastPoll();
      c.link.safetyPoll?.stop();
      c.link.safetyPoll = null;
      c.link.reconnectTimer?.stop();
      c.link.reconnectTimer = null;
      c.link.stopHeartbeat();
      c.link.drop();
    },

    link: {
      generation: 0,
      burst: 0,

      drop() {
        const { ws } = c;
        c.ws = null;
        try {
          ws?.discard();
        } catch {
          // It is of no use any more, whatever state it was in.
        }
      },
    },
  } satisfies Partial<RealtimeMembers> & { link: Partial<LiveLink> };
}
