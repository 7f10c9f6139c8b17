import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer, connect as open } from 'node:net';
import { after, type TestContext, test } from 'node:test';
import { connect, createServer as createTlsServer } from 'node:tls';
import { memory } from '@tarvesk/basics/memory';
import { ensureOwnCert, tlsPair } from '@tarvesk/platform/tls-cert';
import { connectStealth, DECOY_PAGE } from '@tarvesk/transport';
import { createStealthServer, type StealthServerOptions } from '@tarvesk/transport/server';
import { emptyFolder } from '../../../../tests/folder.ts';
import { foreignFrame, foreignToken, openForeign } from './foreign-tunnel.ts';

const PSK = 'общий ключ';
const folder = emptyFolder({ after });
const tls = tlsPair(ensureOwnCert(folder) ?? undefined);

/** Answers every frame with its own bytes unless told otherwise. */
async function serve(t: TestContext, options: Partial<StealthServerOptions> = {}): Promise<number> {
  const onFrame: StealthServerOptions['onFrame'] = (payload, reply) => reply(payload);
  const server = createStealthServer({ psk: PSK, tls, onFrame, ...options });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  return (server.address() as AddressInfo).port;
}

async function stranger(t: TestContext, port: number) {
  const socket = connect({ port, host: '127.0.0.1', rejectUnauthorized: false });
  t.after(() => socket.destroy());
  socket.on('error', () => {});
  await once(socket, 'secureConnect');
  return socket;
}

/** All that comes until the server closes. */
async function answerTo(t: TestContext, port: number, bytes: Uint8Array): Promise<Buffer> {
  const socket = await stranger(t, port);
  const chunks: Buffer[] = [];
  socket.on('data', (chunk) => chunks.push(chunk));
  socket.write(bytes);
  await once(socket, 'close');
  return Buffer.concat(chunks);
}

test('frames travel both ways, and both ends learn of the close', async (t) => {
  const closed = Promise.withResolvers<void>();
  const port = await serve(t, {
    onFrame(payload, reply, ctx) {
      ctx.onClose = closed.resolve;
      reply(payload);
    },
  });
  const [answer, gone] = [Promise.withResolvers<Uint8Array>(), Promise.withResolvers<void>()];
  const link = await connectStealth({
    host: '127.0.0.1',
    port,
    servername: 'img.example.net',
    psk: PSK,
    onFrame: answer.resolve,
    onClose: gone.resolve,
  });
  const keyframe = Buffer.alloc(300_000, 9);
  link.sendFrame(keyframe);
  assert.deepEqual(Buffer.from(await answer.promise), keyframe);
  link.close();
  await Promise.all([closed.promise, gone.promise]);
});

test('whoever does not begin with the token gets a web page', async (t) => {
  let probes = 0;
  const port = await serve(t, { onProbe: () => probes++ });
  const strangers = [
    Buffer.from('GET / HTTP/1.1\r\nHost: img.example.net\r\n\r\n'),
    foreignToken('другой ключ'),
    foreignToken(PSK).subarray(0, 15),
  ];
  for (const bytes of strangers) assert.deepEqual(await answerTo(t, port, bytes), Buffer.from(DECOY_PAGE));
  assert.equal(probes, strangers.length);
  const [head = '', body = ''] = Buffer.from(DECOY_PAGE).toString('latin1').split('\r\n\r\n');
  assert.match(head, /^HTTP\/1\.1 200 OK\r\n.*Content-Length: 120$/s);
  assert.equal(body.length, 120);
});

test('token and first frame may come together; a bad frame ends the connection without a word', async (t) => {
  const port = await serve(t);
  const hello = foreignFrame(PSK, Buffer.from('привет'));
  const socket = await stranger(t, port);
  socket.write(Buffer.concat([foreignToken(PSK), hello]));
  const [answer] = await once(socket, 'data');
  assert.equal(String(openForeign(PSK, answer).payload), 'привет');

  hello[30] = (hello[30] ?? 0) ^ 1;
  assert.equal((await answerTo(t, port, Buffer.concat([foreignToken(PSK), hello]))).length, 0);
});

test('answers that are not read count for the memory', async (t) => {
  const port = await serve(t, { onFrame: (_, reply) => reply(new Uint8Array(memory.room)) });
  memory.room = 1024 * 1024;
  t.after(() => {
    memory.room = 64 * memory.room;
  });
  assert.equal(
    (await answerTo(t, port, Buffer.concat([foreignToken(PSK), foreignFrame(PSK, Buffer.from('?'))]))).length,
    0,
  );
});

test('a wrong key gives an open link that closes unheard; a silent stranger is let go', async (t) => {
  const port = await serve(t, { admitWithinMs: 50 });
  const gone = Promise.withResolvers<void>();
  await connectStealth({
    host: '127.0.0.1',
    port,
    servername: 'img.example.net',
    psk: 'другой ключ',
    onFrame: () => assert.fail('a frame without the key'),
    onClose: gone.resolve,
  });
  await gone.promise;
  await once(await stranger(t, port), 'close');
});

test('an opening can be given up', async (t) => {
  const silent = createServer().listen(0, '127.0.0.1');
  t.after(() => silent.close());
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const giveUp = new AbortController();
  const options = { host: '127.0.0.1', port, servername: '', psk: PSK, onFrame() {}, signal: giveUp.signal };
  const opening = connectStealth(options);
  giveUp.abort();
  await assert.rejects(opening, { name: 'AbortError' });
});

test('a link that was closed waits for nobody', async (t) => {
  const hanging = createTlsServer({ ...tls, allowHalfOpen: true }).listen(0, '127.0.0.1');
  t.after(() => hanging.close());
  await once(hanging, 'listening');
  const { port } = hanging.address() as AddressInfo;
  const gone = Promise.withResolvers<void>();
  const options = { host: '127.0.0.1', port, servername: '', psk: PSK, onFrame() {} };
  const link = await connectStealth({ ...options, onClose: gone.resolve });
  link.sendFrame(Buffer.from('ещё одно'));
  link.close();
  await gone.promise;
});

test('silent connections that fill the room keep nobody out, who may also come while they wait', async (t) => {
  const port = await serve(t, { maxStrangers: 20 });
  const silent = Array.from({ length: 60 }, () => open(port, '127.0.0.1').on('error', () => {}));
  t.after(() => {
    for (const socket of silent) socket.destroy();
  });
  const answer = Promise.withResolvers<Uint8Array>();
  const link = await connectStealth({
    host: '127.0.0.1',
    port,
    servername: 'img.example.net',
    psk: PSK,
    onFrame: answer.resolve,
  });
  link.sendFrame(Buffer.from('here'));
  assert.equal(Buffer.from(await answer.promise).toString(), 'here');
  link.close();
});
