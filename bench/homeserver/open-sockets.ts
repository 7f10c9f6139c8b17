/** Opens many WebSockets as bare TCP connections: the client side should cost the measuring process little. */
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { inParallel } from '@tarvesk/basics';

/**
 * Writes the upgrade request by hand, checks for status 101 and from then on discards incoming
 * bytes without parsing frames. The limit of 200 goes to `inParallel`, and the caller must close
 * the sockets.
 */
const AT_ONCE = 200;

async function open(port: number, path: string): Promise<Socket> {
  const socket = connect(port, '127.0.0.1');
  socket.write(
    `GET ${path} HTTP/1.1\r\nHost: bench.test\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n` +
      'Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\n\r\n',
  );
  const [answer] = await once(socket, 'data');
  if (!String(answer).startsWith('HTTP/1.1 101')) throw new Error(String(answer).slice(0, 80));
  // Until here `once` turns a socket error into a rejection; afterwards an unhandled one would end
  // the process.
  socket.on('error', () => {}).resume();
  return socket;
}

export async function openSockets(port: number, paths: readonly string[]): Promise<{ close(): void }> {
  const sockets = await inParallel(paths, AT_ONCE, (path) => open(port, path));
  return {
    close() {
      for (const socket of sockets) socket.destroy();
    },
  };
}
