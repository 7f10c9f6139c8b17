/** A media relay: what one leg sends reaches the others of its call. */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';

export async function callRelay(t: TestContext, { reflects = false } = {}) {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
  const calls = new Map<string, Set<(data: RawData) => void>>();
  const joins: unknown[] = [];
  const dead = new WeakSet<WebSocket>();
  server.on('connection', (socket) => {
    const send = (data: RawData): void => {
      if (!dead.has(socket)) socket.send(data);
    };
    socket.once('message', (first) => {
      const join = JSON.parse(String(first));
      joins.push(join);
      const legs = calls.get(join.callId) ?? new Set();
      calls.set(join.callId, legs.add(send));
      socket.on('close', () => legs.delete(send));
      socket.on('message', (data) => {
        if (dead.has(socket)) return;
        for (const leg of legs) if (reflects || leg !== send) leg(data);
      });
    });
  });
  const cut = (): void => {
    for (const socket of server.clients) socket.terminate();
  };
  /** As after a change of network: what is open stays open, and carries nothing any more. */
  const silence = (): void => {
    for (const socket of server.clients) dead.add(socket);
  };
  t.after(() => {
    cut();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return {
    base: `http://127.0.0.1:${port}`,
    url: `ws://127.0.0.1:${port}/_tarvesk/relay`,
    joins,
    cut,
    silence,
  };
}
