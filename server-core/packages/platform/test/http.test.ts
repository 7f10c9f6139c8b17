import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { PassThrough, Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { after, before, test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { Worker } from 'node:worker_threads';
import { AppError } from '@tarvesk/basics';
import { memory } from '@tarvesk/basics/memory';
import { createHttpClient, jsonFetcher, readBody, sendJson } from '@tarvesk/platform';
import { listen } from '../../../../tests/ports.ts';

const LIMIT = 1200;
const limits = { timeoutMs: 5000, maxBytes: LIMIT };
const client = createHttpClient({ allowPrivate: true });
const used = new WeakSet<object>();
let requests = 0;
let connections = 0;
let base = '';
let port = 0;

const routes: Record<string, (req: IncomingMessage, res: ServerResponse) => unknown> = {
  '/echo': async (req, res) => {
    const body = await readBody(req, LIMIT, 'Слишком большой запрос').catch((error: AppError) => error);
    if (body instanceof AppError) sendJson(res, body.status ?? 500, { error: body.message });
    else res.end(body);
  },
  '/one-per-connection': ({ socket }, res) => {
    if (used.has(socket)) socket.destroy();
    else res.end();
    used.add(socket);
  },
  '/list': (_, res) => res.end('[]'),
  '/moved': (_, res) => res.writeHead(302, { location: '/echo' }).end(),
  '/silent': () => {},
  '/stalled': (_, res) => res.write('begun'),
  '/endless': (_, res) => {
    res.on('close', () => clearInterval(timer));
    const timer = setInterval(() => res.write('x'.repeat(400)), 1);
  },
  '/crumbs': (_, res) => {
    for (let n = 0; n < 1100; n++) res.write('x');
  },
  '/crumbs-at-once': ({ socket }) => {
    socket.write(`HTTP/1.1 200 OK\r\ntransfer-encoding: chunked\r\n\r\n${'1\r\nx\r\n'.repeat(1100)}`);
  },
  '/unmeasured': ({ socket }) => socket.write('HTTP/1.1 200 OK\r\n\r\nbegun'),
  '/upgraded': ({ socket }) =>
    socket.write('HTTP/1.1 101 Switching\r\nupgrade: x\r\nconnection: upgrade\r\n\r\n'),
  '/large': (_, res) => res.end('x'.repeat(LIMIT + 1)),
  '/half': (_, res) => res.write(Buffer.alloc(200_000)),
  '/missing': (_, res) => res.writeHead(404).end('no such file'),
};

const server = createServer((req, res) => {
  requests++;
  return routes[req.url ?? '']?.(req, res);
});
server.on('connection', () => connections++);

before(async () => {
  port = await listen(server);
  base = `http://127.0.0.1:${port}`;
});
after(() => {
  client.close();
  server.close();
  server.closeAllConnections();
});

test('text, bytes and streams arrive whole over one kept connection', async () => {
  const bytes = Uint8Array.from({ length: 256 }, (_, i) => i);
  for (const body of ['привет', bytes, Readable.from([bytes, bytes])]) {
    const expected = body instanceof Readable ? [...bytes, ...bytes] : [...Buffer.from(body)];
    const reply = await client.request({ url: `${base}/echo`, method: 'POST', body, ...limits });
    assert.equal(reply.status, 200);
    assert.deepEqual([...reply.body], expected);
  }
  assert.equal(connections, 1);
});

for (const headers of [{}, { 'transfer-encoding': 'chunked' }]) {
  test(`a body above the limit gets its answer ${JSON.stringify(headers)}`, async () => {
    const body = 'x'.repeat(LIMIT * 1000);
    const reply = await client.request({ url: `${base}/echo`, method: 'POST', headers, body, ...limits });
    assert.equal(reply.status, 413);
    assert.deepEqual(JSON.parse(reply.body.toString()), { error: 'Слишком большой запрос' });
    assert.equal(reply.headers['content-type'], 'application/json');
  });
}

test('a request cut off in its body fails to read', async () => {
  const failed = Promise.withResolvers<AppError>();
  const cut = createServer((req) => void readBody(req, LIMIT, '').catch(failed.resolve));
  const socket = connect(await listen(cut), '127.0.0.1');
  socket.write('POST / HTTP/1.1\r\nhost: x\r\ncontent-length: 9\r\n\r\nhalf');
  await once(cut, 'request');
  socket.destroy();
  assert.equal((await failed.promise).status, 400);
  cut.close();
});

test('a kept connection that closes as it is taken costs a read nothing, and a POST is not sent twice', async () => {
  const url = `${base}/one-per-connection`;
  const read = () => client.request({ url, ...limits });
  assert.deepEqual([(await read()).status, (await read()).status], [200, 200]);
  const seen = requests;
  await assert.rejects(client.request({ url, method: 'POST', ...limits }), { code: 'ECONNRESET' });
  assert.equal(requests, seen + 1);
});

test('a redirect is given back, not followed', async () => {
  const reply = await client.request({ url: `${base}/moved`, ...limits });
  assert.equal(reply.status, 302);
});

for (const [path, code, timeoutMs, idleMs] of [
  ['/silent', 'TIMEOUT', 30],
  ['/stalled', 'TIMEOUT', 30],
  ['/unmeasured', 'TIMEOUT', 30],
  ['/unmeasured', 'TIMEOUT', 5000, 30],
  ['/upgraded', 'ECONNRESET', 5000],
  ['/endless', 'REPLY_TOO_LARGE', 5000],
  ['/large', 'REPLY_TOO_LARGE', 5000],
  ['/crumbs', 'CRUMBS', 5000],
  ['/crumbs-at-once', 'CRUMBS', 5000],
] as const) {
  test(`${path} ends with ${code}`, () =>
    assert.rejects(client.request({ url: base + path, maxBytes: LIMIT, timeoutMs, idleMs }), {
      name: 'AppError',
      code,
    }));
}

test('a machine that is switched off is given up like one that stands still', { timeout: 5000 }, async () => {
  const client = createHttpClient({ allowPrivate: true, lookup: () => new Promise(() => {}) });
  const request = { ...limits, url: 'http://off.test', timeoutMs: 60_000, idleMs: 30 };
  await assert.rejects(client.request(request), { code: 'TIMEOUT' });
});

test('servers that send much and never end do not fill the memory', async () => {
  const { room } = memory;
  memory.room = 500_000;
  const request = { url: `${base}/half`, maxBytes: 1e6, timeoutMs: 3000 };
  const codes = await Promise.all(
    Array.from({ length: 4 }, () => client.request(request).catch(({ code }: AppError) => code)),
  );
  assert.deepEqual(codes.toSorted(), ['REPLY_TOO_LARGE', 'REPLY_TOO_LARGE', 'TIMEOUT', 'TIMEOUT']);
  memory.room = room;
});

test('a body cut into single bytes takes little more memory than a whole one', async () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const LENGTH = 300_000;
  const held = Promise.withResolvers<number>();
  const reader = createServer((req) => {
    collectGarbage();
    const before = process.memoryUsage().heapUsed;
    void readBody(req, LENGTH, '', (length) => {
      if (length < LENGTH) return;
      collectGarbage();
      held.resolve(process.memoryUsage().heapUsed - before);
    }).catch(() => {});
  });
  const socket = connect(await listen(reader), '127.0.0.1');
  socket.write('POST / HTTP/1.1\r\nhost: x\r\ntransfer-encoding: chunked\r\n\r\n');
  socket.write('1\r\nx\r\n'.repeat(LENGTH));
  const bytes = await held.promise;
  assert.ok(bytes < 20 * LENGTH, `${bytes} bytes`);
  socket.destroy();
  reader.close();
});

test('the time limit covers a name look-up that never answers', () => {
  const waiting = createHttpClient({ lookup: () => new Promise(() => {}) });
  return assert.rejects(waiting.request({ url: 'http://x.org/', maxBytes: 1, timeoutMs: 30 }), {
    code: 'TIMEOUT',
  });
});

test('a sink gets the file of a good reply and nothing of another', async () => {
  const sink = new PassThrough();
  const received = buffer(sink);
  await client.request({ url: `${base}/echo`, method: 'POST', body: 'file', sink, ...limits });
  assert.equal((await received).toString(), 'file');

  const unused = new PassThrough();
  const reply = await client.request({ url: `${base}/missing`, sink: unused, ...limits });
  assert.equal(reply.body.toString(), 'no such file');
  assert.ok(unused.destroyed);
});

test('private addresses are never connected to, by number or by name', async () => {
  const found =
    (...addresses: string[]) =>
    async () =>
      addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }));
  const seen = requests;
  for (const [host, lookup] of [
    ['127.0.0.1', undefined],
    ['2130706433', undefined],
    ['[::ffff:127.0.0.1]', undefined],
    ['peer.example', found('127.0.0.1')],
    ['peer.example', found('8.8.8.8', '127.0.0.1')],
  ] as const) {
    const guarded = createHttpClient(lookup && { lookup });
    const refused = guarded.request({ url: `http://${host}:${port}/echo`, ...limits });
    await assert.rejects(refused, { message: 'Недопустимый адрес сервера', code: 'PRIVATE_ADDRESS' });
  }
  assert.equal(requests, seen);
});

test('a connection to a private address serves only requests that may use it', async () => {
  const mixed = createHttpClient({ lookup: async () => [{ address: '127.0.0.1', family: 4 }] });
  const url = `http://peer.example:${port}/echo`;
  assert.equal((await mixed.request({ url, allowPrivate: true, ...limits })).status, 200);
  await assert.rejects(mixed.request({ url, ...limits }), { code: 'PRIVATE_ADDRESS' });
  const firstNodes = await jsonFetcher(mixed)(`http://peer.example:${port}/list`, {});
  assert.deepEqual(firstNodes, { status: 200, json: [] }, 'the operator has named this address');
  mixed.close();
});

/**
 * A server that accepts no connection until the test lets it. A caller's connection then takes a second, as from afar.
 */
const FAR_SERVER = `
  const { parentPort, workerData } = require('node:worker_threads');
  const server = require('node:http').createServer((_, res) => res.end('far'));
  server.listen({ port: 0, host: '127.0.0.1', backlog: 1 }, () => {
    parentPort.postMessage(server.address().port);
    Atomics.wait(workerData, 0, 0);
  });
`;

test('a host far away is reached although its other address leads nowhere', async (t) => {
  const gate = new Int32Array(new SharedArrayBuffer(4));
  const worker = new Worker(FAR_SERVER, { eval: true, workerData: gate });
  t.after(() => worker.terminate());
  const [port] = (await once(worker, 'message')) as [number];
  const crowd = Array.from({ length: 4 }, () => connect(port, '127.0.0.1').on('error', () => {}));
  t.after(() => {
    for (const socket of crowd) socket.destroy();
  });
  await once(crowd[0] ?? assert.fail(), 'connect');
  const dual = createHttpClient({
    allowPrivate: true,
    lookup: async () => [
      { address: '127.0.0.1', family: 4 },
      { address: '::1', family: 6 },
    ],
  });
  const reply = dual.request({ url: `http://far.example:${port}/`, timeoutMs: 60_000, maxBytes: LIMIT });
  setTimeout(() => {
    Atomics.store(gate, 0, 1);
    Atomics.notify(gate, 0);
  }, 500);
  assert.equal((await reply).body.toString(), 'far');
  dual.close();
});
