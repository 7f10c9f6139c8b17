/** The live link's socket where the platform brings one, as in browsers. It can't send pings of the WebSocket protocol. */
import type { OpenSocket } from './types.ts';

/** A connection that stalls before it opens must end, or nothing would replace it. */
const OPEN_MS = 20_000;

export const openSocket: OpenSocket = (url, handlers) => {
  const ws = new WebSocket(url);
  ws.binaryType = 'arraybuffer';
  const opening = setTimeout(() => ws.close(), OPEN_MS);
  ws.onopen = () => {
    clearTimeout(opening);
    handlers.open();
  };
  ws.onmessage = ({ data }) =>
    handlers.message(data instanceof ArrayBuffer ? new Uint8Array(data) : String(data));
  ws.onerror = () => handlers.down();
  ws.onclose = () => {
    clearTimeout(opening);
    handlers.down();
  };
  return {
    get open() {
      return ws.readyState === WebSocket.OPEN;
    },
    pings: false,
    get backlogBytes() {
      return ws.bufferedAmount;
    },
    send: (data) => ws.send(typeof data === 'string' ? data : new Uint8Array(data)),
    ping() {
      throw new Error('This socket has no ping');
    },
    terminate() {
      ws.close();
      // The end is told at once. For a dead line the platform would tell it only after a minute.
      handlers.down();
    },
    discard() {
      clearTimeout(opening);
      ws.onopen = ws.onmessage = ws.onerror = ws.onclose = null;
      ws.close();
    },
  };
};
