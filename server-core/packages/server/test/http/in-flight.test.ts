/*
 * Floods a real server with requests that hold its memory, and checks that others are still
 * served. Each test opens raw sockets, because fetch can't leave a body half sent or a reply
 * unread. The tests then wait until the server has dropped enough connections, and look at who is
 * left. The wait loops have no limit of their own: a server that drops nobody makes the test hang,
 * not fail.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { memory } from '@tarvesk/basics/memory';
import { listen } from '../../../../../tests/ports.ts';
import { createHandler } from '../../src/http/handler.ts';
import { get, post } from '../../src/http/route.ts';
import { startFixture } from './fixture.ts';

const MB = 1024 * 1024;
// Set before a server starts, and shared by the whole process, so both tests work with this room.
memory.room = 64 * MB;
const CALLERS = 12;

// The first body promises 20 MB and stops at 16. The second sends 2000 chunks of one byte and no
// closing chunk. The third asks for 16 MB and never takes it from the socket.
for (const [name, request] of [
  [
    'don’t finish',
    `POST /upload HTTP/1.1\r\nhost: x\r\ncontent-length: ${20 * MB}\r\n\r\n${'y'.repeat(16 * MB)}`,
  ],
  [
    'cut their bodies into single bytes',
    `POST /upload HTTP/1.1\r\nhost: x\r\ntransfer-encoding: chunked\r\n\r\n${'1\r\ny\r\n'.repeat(2000)}`,
  ],
  ['don’t read', 'GET /large HTTP/1.1\r\nhost: x\r\n\r\n'],
] as const) {
  test(`callers that ${name} cost the server a bounded room`, async (t) => {
    const fixture = await startFixture(() => []);
    const routes = [
      post('/upload', 'open', async ({ body }) => ({ fields: Object.keys(await body()).length })),
      get('/large', 'open', () => ({ text: 'x'.repeat(16 * MB) })),
    ];
    const server = createServer(createHandler(fixture.services, routes));
    const port = await listen(server);
    const connections = promisify(server.getConnections.bind(server));
    t.after(async () => {
      server.close();
      server.closeAllConnections();
      await fixture.close();
    });

    for (let at = 0; at < CALLERS; at++) {
      // The server cuts these connections, and an 'error' event without a listener would end the
      // process.
      const socket = connect(port, '127.0.0.1').on('error', () => {});
      await once(socket, 'connect');
      socket.write(request);
    }
    // The room of 64 MB holds four requests of 16 MB, so at least eight of the twelve callers must
    // be gone before the honest one asks.
    while ((await connections()) > 64 / 16) await new Promise((resolve) => setTimeout(resolve, 5));
    const reply = await fetch(`http://127.0.0.1:${port}/upload`, { method: 'POST', body: '{"a":1}' });
    assert.deepEqual(await reply.json(), { fields: 1 }, 'an honest caller is served');
  });
}

test('strangers with many addresses take no room from users, and count with all that a body becomes', async (t) => {
  const fixture = await startFixture(() => []);
  const server = createServer(
    createHandler(fixture.services, [
      post('/up', 'open', ({ body }) => body()),
      post('/mine', 'user', ({ body }) => body()),
    ]),
  );
  const port = await listen(server);
  t.after(async () => {
    server.close();
    server.closeAllConnections();
    await fixture.close();
  });
  const { token } = fixture.user('anna');
  // Both groups send the same token and never finish their bodies; they differ in route, address
  // and amount sent. `resume` matters: unread data would keep a socket from reporting that it has
  // closed.
  const begin = async (path: string, localAddress: string) => {
    const socket = connect({ port, host: '127.0.0.1', localAddress })
      .on('error', () => {})
      .resume();
    await once(socket, 'connect');
    const head = `POST ${path} HTTP/1.1\r\nhost: x\r\nauthorization: Bearer ${token}\r\ncontent-length: ${20 * MB}`;
    socket.write(`${head}\r\n\r\n${'y'.repeat((path === '/up' ? 0.5 : 3.5) * MB)}`);
    return socket;
  };
  const users = await Promise.all([1, 2].map(() => begin('/mine', '127.0.0.1')));
  const strangers = await Promise.all(Array.from({ length: 40 }, (_, n) => begin('/up', `127.0.${n}.2`)));
  // Waits until at least 22 of the 40 strangers are cut off. Both users, who share one address and
  // sent 3.5 MB each, must still be connected then.
  while (strangers.filter(({ closed }) => !closed).length > 18)
    await new Promise((resolve) => setTimeout(resolve, 5));
  assert.ok(users.every(({ closed }) => !closed));
});
