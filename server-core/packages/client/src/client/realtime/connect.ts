/** Starts, replaces and stops the live link. */
import { LIVE_PATH, withQuery } from '@tarvesk/wire';
import { openSocket } from '#socket';
import { after, type Timer } from '../../util/timers.ts';
import { askAgain } from '../devices/known.ts';
import type { Client } from '../types/client.ts';
import type { RealtimeMembers, SocketHandlers } from './types.ts';

const DEVICE_CHECK_MS = 3000;
const GROUP_KEYS_MS = 8000;

type Needs = Pick<
  Client,
  | '_ackMode'
  | '_alive'
  | '_connGen'
  | '_cuN'
  | '_cursorFrozen'
  | '_devCache'
  | '_dropWs'
  | '_ekStart'
  | '_ekT'
  | '_freshLoginInit'
  | '_handleFrame'
  | '_kickDrain'
  | '_log'
  | '_markConnecting'
  | '_onEvent'
  | '_reannounceDevice'
  | '_reconnectT'
  | '_rtStop'
  | '_safety'
  | '_scheduleReconnect'
  | '_setOnline'
  | '_sinceForConnect'
  | '_startHeartbeat'
  | '_startPolling'
  | '_startSafetyPoll'
  | '_stopFastPoll'
  | '_stopHeartbeat'
  | 'ackSeq'
  | 'baseUrl'
  | 'cursor'
  | 'deviceId'
  | 'ensureDeviceListed'
  | 'getPrivacy'
  | 'gkHealAll'
  | 'outbox'
  | 'position'
  | 'token'
  | 'userId'
  | 'ws'
>;
type ConnectApi = Pick<
  RealtimeMembers,
  'ws' | '_connGen' | '_cuN' | 'connectRealtime' | 'disconnectRealtime' | '_dropWs'
>;

const ignore = (): void => {};

export function connecting(c: Needs): ConnectApi {
  let groupKeys: Timer | null = null;

  /** Holds the token: never log it. */
  function address(): string {
    return withQuery(`${c.baseUrl.replace(/^http/, 'ws')}${LIVE_PATH}`, {
      token: c.token ?? '',
      since: c._sinceForConnect(),
      device: c.deviceId || null,
      ack: c._ackMode() ? 1 : null,
    });
  }

  const handlers: SocketHandlers = {
    open() {
      c._stopFastPoll();
      c._alive = true;
      c._startHeartbeat();
      c._setOnline(true);
      groupKeys?.stop();
      groupKeys = after(GROUP_KEYS_MS, () => c.gkHealAll());
    },
    message(data) {
      c._alive = true;
      c._handleFrame(data);
    },
    pong() {
      c._alive = true;
    },
    down() {
      c._stopHeartbeat();
      c._setOnline(false);
      goOnWithout();
    },
  };

  function goOnWithout(): void {
    if (c._rtStop) return;
    c._startPolling();
    c._scheduleReconnect();
  }

  function beginConnection(): void {
    c._markConnecting();
    c._reannounceDevice();
    after(DEVICE_CHECK_MS, () => (c._rtStop ? false : c.ensureDeviceListed()));
    // Own devices must see the bundle that was just announced again.
    askAgain(c, c.userId);
    void c.outbox.flush();
    c._startSafetyPoll();
    c._dropWs();
    c.position.reconnect();
    if (c._cursorFrozen) c._kickDrain();
  }

  return {
    ws: null,
    _connGen: 0,
    _cuN: 0,

    async connectRealtime(onEvent) {
      const generation = ++c._connGen;
      c._rtStop = false;
      c._onEvent = onEvent;
      c.getPrivacy().catch(ignore);
      c._cuN = 0;
      await c._freshLoginInit();
      if (generation !== c._connGen) return undefined;

      c._ekStart().catch(ignore);
      beginConnection();
      c._log(
        `[sync] подключение: since=${c._sinceForConnect()} (cursor=${c.cursor}, ack=${c.ackSeq ?? '-'}) ` +
          `device=${c.deviceId ?? '-'} ack-режим=${c._ackMode() ? 1 : 0}`,
      );
      try {
        c.ws = openSocket(address(), handlers);
        c._alive = true;
        return c.ws;
      } catch {
        goOnWithout();
        return undefined;
      }
    },

    disconnectRealtime() {
      c._rtStop = true;
      c._connGen++;
      c._ekT?.stop();
      c._stopFastPoll();
      c._safety?.stop();
      c._safety = null;
      c._reconnectT?.stop();
      c._reconnectT = null;
      c._stopHeartbeat();
      c._dropWs();
    },

    _dropWs() {
      const { ws } = c;
      c.ws = null;
      try {
        ws?.discard();
      } catch {
        // It is of no use any more, whatever state it was in.
      }
    },
  };
}
