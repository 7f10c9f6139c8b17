/** A way to a server on which connections break, and bytes come late, twice or never. */
import { connect, createServer, type Socket } from 'node:net';
import type { TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { listen } from './ports.ts';

type Fault = 'none' | 'drops' | 'delays' | 'duplicates' | 'stalls' | 'sockets blocked';

const LONGEST_DELAY_MS = 40;
const isUpgrade = (chunk: Buffer): boolean => /^upgrade: websocket/im.test(chunk.toString('latin1'));

export async function unreliableNetwork(t: TestContext, port: number) {
  const sockets = new Set<Socket>();
  const silent = new WeakSet<Socket>();
  let fault: Fault = 'none';

  function open(): Socket {
    return track(connect(port, '127.0.0.1'));
  }

  function track(socket: Socket): Socket {
    sockets.add(socket);
    return socket.on('error', () => {}).on('close', () => sockets.delete(socket));
  }

  /** Moves bytes from one side to the other. `twin` gets them as well, so that the server sees each request twice. */
  async function carry(from: Socket, to: Socket, twin?: Socket): Promise<void> {
    for await (const chunk of from) {
      if (fault === 'stalls') silent.add(from).add(to);
      if (silent.has(from)) continue;
      if (fault === 'drops' && Math.random() < 0.1) break;
      if (fault === 'sockets blocked' && isUpgrade(chunk)) break;
      if (fault === 'delays') await sleep(Math.random() * LONGEST_DELAY_MS);
      to.write(chunk);
      if (fault === 'duplicates' && !isUpgrade(chunk)) twin?.write(chunk);
    }
    // The line falls silent, and neither side is told.
    if (silent.has(from)) await new Promise(() => {});
  }

  const server = createServer((client) => {
    const [upstream, twin] = [open(), open().resume()];
    const close = () => {
      for (const socket of [client, upstream, twin]) socket.destroy();
    };
    track(client);
    carry(client, upstream, twin).then(close, close);
    carry(upstream, client).then(close, close);
  });
  const own = await listen(server);

  const cut = () => {
    for (const socket of sockets) socket.destroy();
  };
  t.after(() => {
    server.close();
    cut();
  });
  return {
    baseUrl: `http://127.0.0.1:${own}`,
    /** Ends every open connection. */
    cut,
    suffer(next: Fault) {
      fault = next;
    },
  };
}
