/** The live link's socket on Node. Its library knows the pings of the WebSocket protocol. */
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { ADDRESS_TRY_MS } from '@tarvesk/basics';
import WebSocket from 'ws';
import type { OpenSocket } from './types.ts';

/** A connection that stalls before it opens must end, or nothing would replace it. */
const OPEN_MS = 20_000;

// How long Node tries one address of a host before the next. This is set for the whole process, since `fetch` has no
// such option.
setDefaultAutoSelectFamilyAttemptTimeout(ADDRESS_TRY_MS);

export const openSocket: OpenSocket = (url, handlers, { compress = true, maxMessageBytes } = {}) => {
  const ws = new WebSocket(url, {
    handshakeTimeout: OPEN_MS,
    perMessageDeflate: compress,
    ...(maxMessageBytes && { maxPayload: maxMessageBytes }),
  });
  ws.on('open', handlers.open);
  ws.on('message', (data) => handlers.message(data instanceof Uint8Array ? data : String(data)));
  // The homeserver's own pings show as well that the link stands.
  ws.on('pong', handlers.pong).on('ping', handlers.pong);
  ws.on('error', handlers.down);
  ws.on('close', () => handlers.down());
  return {
    get open() {
      return ws.readyState === WebSocket.OPEN;
    },
    pings: true,
    get backlogBytes() {
      return ws.bufferedAmount;
    },
    send: (data) => ws.send(data),
    ping: () => ws.ping(),
    terminate: () => ws.terminate(),
    discard() {
      ws.removeAllListeners();
      // A socket that is ended while it connects raises an error, which would end the process if nobody took it.
      ws.on('error', () => {});
      ws.terminate();
    },
  };
};
