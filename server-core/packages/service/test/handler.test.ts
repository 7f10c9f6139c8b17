import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { type TestContext, test } from 'node:test';
import { AppError } from '@tarvesk/basics';
import { memory } from '@tarvesk/basics/memory';
import { listen } from '../../../../tests/ports.ts';
import {
  createHandler,
  type Packet,
  Reply,
  type Route,
  refuse,
  ServiceRequest,
  WRITTEN,
} from '../src/index.ts';
import { turnOfAddress } from '../src/shared-loop.ts';

type Access = 'open' | 'member';

class TestRequest extends ServiceRequest {
  member = '';
}

const route = (
  method: string,
  path: string,
  handle: Route<TestRequest>['handle'],
  access: Access = 'open',
) => ({
  method,
  path,
  access,
  handle,
});

const routes: Route<TestRequest, Access>[] = [
  route('POST', '/echo', async ({ body, address }) => ({ got: await body(1000), address })),
  route('GET', '/items/*', ({ rest }) => ({ rest })),
  route(
    'GET',
    '/bytes',
    () => new Reply(200, Buffer.from([1, 2, 3]), { 'content-type': 'application/octet-stream' }),
  ),
  route('GET', '/page', ({ res }) => {
    res.end('page');
    return WRITTEN;
  }),
  route('GET', '/mine', ({ member }) => ({ member }), 'member'),
  route('GET', '/busy', () => {
    throw new AppError('Позже', { status: 503, code: 'BUSY' });
  }),
  route('GET', '/broken', () => {
    throw new Error('/secret/path is missing');
  }),
  route('GET', '/token/*', () => {
    throw new Error('disk full');
  }),
];

const lines: string[] = [];
const handler = createHandler({
  routes,
  request: (arrival) => new TestRequest(arrival),
  admit(request, access) {
    request.member = request.query.get('as') ?? '';
    return access === 'member' && !request.member ? refuse(401, 'кто там?') : null;
  },
  log: (line) => lines.push(line),
});

async function open(t: TestContext): Promise<number> {
  const server = createServer(handler);
  t.after(() => server.close());
  return listen(server);
}

const cases: [method: string, url: string, body: string | undefined, status: number, reply: object][] = [
  ['POST', '/echo', '{"a":1}', 200, { got: { a: 1 } }],
  ['POST', '/echo', undefined, 200, { got: {} }],
  ['POST', '/echo', '[1]', 200, { got: {} }],
  ['POST', '/echo', '{"a"', 400, { error: 'Неверный JSON' }],
  ['POST', '/echo', JSON.stringify('x'.repeat(1000)), 413, { error: 'Слишком большой запрос' }],
  ['GET', '/items/a%2Fb/c?d=1', undefined, 200, { rest: 'a%2Fb/c' }],
  ['GET', '/mine', undefined, 401, { error: 'кто там?' }],
  ['GET', '/mine?as=anna', undefined, 200, { member: 'anna' }],
  ['GET', '/busy', undefined, 503, { error: 'Позже', code: 'BUSY' }],
  ['GET', '/broken', undefined, 500, { error: 'Внутренняя ошибка' }],
  ['GET', '/token/1:abc/read', undefined, 500, { error: 'Внутренняя ошибка' }],
  ['GET', '/echo', undefined, 404, { error: 'Неизвестный маршрут' }],
  ['GET', '//', undefined, 400, { error: 'Неверный адрес запроса' }],
];

test('a request gets the same answer by a connection and as a packet', async (t) => {
  const port = await open(t);
  for (const [method, url, body, status, expected] of cases) {
    const response = await fetch(`http://127.0.0.1:${port}${url}`, { method, body });
    const { address, ...reply } = (await response.json()) as { address?: string };
    assert.deepEqual([response.status, reply], [status, expected], `${method} ${url}`);
    if (address) assert.equal(address, '127.0.0.1');

    const packet: Packet = { method, url, from: 'mailbox', ...(body && { body }) };
    const taken = await handler.take(packet);
    const { address: road, ...takenBody } = taken.body as { address?: string };
    assert.deepEqual([taken.status, takenBody], [status, expected], `packet ${method} ${url}`);
    if (road) assert.equal(road, 'mailbox');
  }
  assert.ok(
    lines.some((line) => line.includes('/secret/path')),
    'the operator reads what the caller does not',
  );
  assert.ok(lines.includes('⚠ GET /token/*: disk full'), 'but no secret that stands in an address');
});

test('bytes leave as they are; what a route writes itself does not fit into a packet', async (t) => {
  const port = await open(t);
  const bytes = await fetch(`http://127.0.0.1:${port}/bytes`);
  assert.equal(bytes.headers.get('content-type'), 'application/octet-stream');
  assert.deepEqual(Buffer.from(await bytes.arrayBuffer()), Buffer.from([1, 2, 3]));
  assert.equal(await (await fetch(`http://127.0.0.1:${port}/page`)).text(), 'page');
  assert.deepEqual(
    (await handler.take({ method: 'GET', url: '/bytes', from: 'x' })).body,
    Buffer.from([1, 2, 3]),
  );
  assert.equal((await handler.take({ method: 'GET', url: '/page', from: 'x' })).status, 501);
});

test('packets that hold too much are refused, and what was held is free afterwards', async (t) => {
  const { room } = memory;
  memory.room = 300_000;
  t.after(() => {
    memory.room = room;
  });
  const small = createHandler({
    routes: [
      {
        method: 'POST',
        path: '/',
        access: 'open',
        handle: async ({ rawBody }) => ({ size: (await rawBody()).length }),
      },
    ],
    request: (arrival) => new TestRequest(arrival),
  });
  const send = (bytes: number) =>
    small.take({ method: 'POST', url: '/', from: 'x', body: Buffer.alloc(bytes) });
  for (let times = 0; times < 3; times++) assert.deepEqual((await send(200_000)).body, { size: 200_000 });
  assert.equal((await send(400_000)).status, 400);
  assert.deepEqual((await send(200_000)).body, { size: 200_000 });
});

test('long bodies take turns on a short route, too', async () => {
  let [now, most] = [0, 0];
  const send = route('POST', '/send', async ({ body }) => {
    await body();
    if (now++ === 0)
      setImmediate(() => {
        now = 0;
      });
    most = Math.max(most, now);
    for (const end = performance.now() + 3; performance.now() < end; );
    return {};
  });
  const handler = createHandler<TestRequest, Access>({
    routes: [{ ...send, isShort: true }],
    request: (arrival) => new TestRequest(arrival),
  });
  const body = Buffer.from(JSON.stringify({ text: 'x'.repeat(20_000) }));
  const sending = Array.from({ length: 8 }, () =>
    handler.take({ method: 'POST', url: '/send', from: '192.0.2.7', body }),
  );
  assert.ok((await Promise.all(sending)).every(({ status }) => status === 200));
  assert.ok(most < 4, `${most}`);
});

test('whoever leaves before his turn has done nothing', async (t) => {
  // Each piece of work takes 15 ms of this clock, so that several turns of the event loop are left to others after it.
  let ms = performance.now();
  t.mock.method(performance, 'now', () => ms);
  const work = async () => {
    await turnOfAddress('192.0.2.1');
    ms += 15;
  };
  const done: unknown[] = [];
  const handle = createHandler<TestRequest, Access>({
    routes: [route('POST', '/forget', async ({ body }) => done.push(await body()) && {})],
    request: (arrival) => new TestRequest(arrival),
  });
  const server = createServer((...arrival) => {
    void work();
    socket.destroy();
    handle(...arrival);
  });
  const port = await listen(server);
  const socket = connect(port, '127.0.0.1');
  socket.write('POST /forget HTTP/1.1\r\nhost: x\r\ncontent-length: 9\r\n\r\n{"all":1}');
  await once(server, 'request');
  for (let pieces = 0; pieces < 5; pieces++) await work();
  server.close();
  assert.deepEqual(done, []);
});

test('an address that is none is answered on a connection that goes on', async (t) => {
  const socket = connect(await open(t), '127.0.0.1');
  t.after(() => socket.destroy());
  for (const [line, status] of [
    ['GET // HTTP/1.1', '400'],
    ['GET /items/x HTTP/1.1', '200'],
  ]) {
    socket.write(`${line}\r\nhost: x\r\n\r\n`);
    const [answer] = await once(socket, 'data');
    assert.equal(String(answer).split(' ')[1], status);
  }
});

test('who asks much at an address keeps nobody there from signing in', async () => {
  let done = 0;
  const handler = createHandler<TestRequest, Access>({
    routes: [
      route('GET', '/gaps/*', () => {
        for (const end = performance.now() + 3; performance.now() < end; );
        return { done: ++done };
      }),
      route('POST', '/sign-in', async ({ body }) => body()),
    ],
    request: (arrival) => new TestRequest(arrival),
  });
  const ask = (method: string, url: string) => handler.take({ method, url, from: '192.0.2.9' });
  const flood = Array.from({ length: 100 }, (_, n) => ask('GET', `/gaps/${n}?n=${n}`));
  await flood[0];
  for (let n = 0; n < 5; n++) await ask('POST', '/sign-in');
  assert.ok(done < 50, `${done} came first`);
  await Promise.all(flood);
});

test('chunks wait unread until there is room, and no longer than a moment for one that has stopped coming', async (t) => {
  const { room } = memory;
  const MB = 1024 * 1024;
  memory.room = 2 * MB;
  const take = route('PUT', '/chunk', async ({ bodyInTurn }) => ({ bytes: (await bodyInTurn(MB)).length }));
  const server = createServer(
    createHandler<TestRequest, Access>({ routes: [take], request: (arrival) => new TestRequest(arrival) }),
  );
  const port = await listen(server);
  t.after(() => {
    memory.room = room;
    server.close();
    server.closeAllConnections();
  });
  const bring = async (bytes: number) => {
    const socket = connect(port, '127.0.0.1');
    socket.write(`PUT /chunk HTTP/1.1\r\nhost: x\r\ncontent-length: ${MB}\r\n\r\n`);
    socket.write(Buffer.alloc(bytes));
    return { socket, answer: once(socket, 'data').then(([data]) => String(data).split('\r\n').at(-1)) };
  };
  const slow = await bring(MB / 2);
  const others = await Promise.all(Array.from({ length: 8 }, () => bring(MB)));
  const left = await bring(MB / 2);
  left.answer.catch(() => {});
  left.socket.destroy();
  const answers = await Promise.all(others.map(({ answer }) => answer));
  slow.socket.write(Buffer.alloc(MB / 2));
  assert.deepEqual(new Set([...answers, await slow.answer]), new Set([`{"bytes":${MB}}`]));
});
