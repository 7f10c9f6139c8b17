import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createRendezvous, createUdpRelay, PAIR_TTL_MS } from '@tarvesk/relay';
import { INNER_MEDIA, INNER_PROBE, INNER_PROBE_ACK, wrapQuic } from '@tarvesk/transport';
import { openUdpSocket } from '@tarvesk/transport/server';
import { until } from '../../../../tests/patience.ts';

const LOCAL = { host: '127.0.0.1', port: 0, log: () => {} };
const ID = Buffer.from('connidAB');

/** Sends to one service; what came back is read after a datagram that surely brings an answer. */
async function sender(t: TestContext, port: number, host = LOCAL.host, ownPort = 0) {
  const heard: Buffer[] = [];
  let wake = () => {};
  const socket = await openUdpSocket(
    (datagram) => {
      heard.push(datagram);
      wake();
    },
    { host, port: ownPort },
  );
  t.after(socket.close);
  return {
    port: socket.port,
    say: (datagram: Uint8Array) => socket.send(datagram, { address: LOCAL.host, port }),
    async hears() {
      while (heard.length === 0) await new Promise<void>((resolve) => (wake = resolve));
      return heard.shift();
    },
  };
}

test('a port that stays taken costs no open files', async (t) => {
  const { port, close } = await createRendezvous(LOCAL);
  t.after(close);
  const sockets = () => {
    const { libuv } = process.report.getReport() as { libuv: { type: string }[] };
    return libuv.filter(({ type }) => type === 'udp').length;
  };
  const before = sockets();
  for (let n = 0; n < 3; n++) await assert.rejects(createRendezvous({ ...LOCAL, port }), /EADDRINUSE/);
  for (let turn = 0; turn < 2; turn++) await new Promise(setImmediate);
  assert.equal(sockets(), before);
});

test('the reflector tells a prober its own address, and answers nothing else', async (t) => {
  const reflector = await createRendezvous(LOCAL);
  t.after(reflector.close);
  const prober = await sender(t, reflector.port);
  const probe = Buffer.from(wrapQuic(ID, 0x1234, INNER_PROBE));
  prober.say(probe.subarray(0, 11));
  prober.say(Buffer.concat([Buffer.from([0x41]), probe.subarray(1)]));
  for (const type of [INNER_MEDIA, INNER_PROBE_ACK]) prober.say(wrapQuic(ID, 0, type));
  prober.say(probe);
  const own = Buffer.from(`127.0.0.1:${prober.port}`);
  assert.deepEqual(await prober.hears(), Buffer.from(wrapQuic(ID, 0x1234, INNER_PROBE_ACK, own)));
});

test('the relay joins the first two addresses of a connection, until it falls silent', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let now = 0;
  const relay = await createUdpRelay({ ...LOCAL, now: () => now });
  t.after(relay.close);
  const [a, b, third] = [
    await sender(t, relay.port),
    await sender(t, relay.port),
    await sender(t, relay.port),
  ];
  const datagram = (text: string) => Buffer.from(wrapQuic(ID, 1, 9, Buffer.from(text)));
  const known = async (size: number) => {
    await until(() => relay.pairs.size === size);
  };

  a.say(Buffer.from('no such datagram'));
  a.say(datagram('никому'));
  await known(1);
  b.say(datagram('от b'));
  assert.deepEqual(await a.hears(), datagram('от b'));
  third.say(datagram('чужой'));
  a.say(datagram('от a'));
  assert.deepEqual(await b.hears(), datagram('от a'));
  b.say(datagram('снова b'));
  assert.deepEqual(await a.hears(), datagram('снова b'));

  // A client that has changed networks comes from another address, and its old one is silent.
  now = 5001;
  a.say(datagram('никому'));
  assert.deepEqual(await b.hears(), datagram('никому'));
  third.say(datagram('b из другой сети'));
  assert.deepEqual(await a.hears(), datagram('b из другой сети'));
  a.say(datagram('слышу'));
  assert.deepEqual(await third.hears(), datagram('слышу'));

  now += PAIR_TTL_MS;
  t.mock.timers.tick(30_000);
  await new Promise(setImmediate);
  assert.equal(relay.pairs.size, 1);
  now++;
  t.mock.timers.tick(30_000);
  await known(0);
  third.say(datagram('новый a'));
  await known(1);
});

test('a relay has no other relay for a caller, whoever forges its address', async (t) => {
  const relay = await createUdpRelay(LOCAL);
  t.after(relay.close);
  const other = await sender(t, relay.port, '127.0.0.2', relay.port);
  const [a, b] = [await sender(t, relay.port), await sender(t, relay.port)];
  const datagram = Buffer.from(wrapQuic(ID, 0, INNER_MEDIA));
  for (const { say } of [other, a, b]) say(datagram);
  assert.deepEqual(await a.hears(), datagram);
  assert.equal([...relay.pairs.values()][0]?.a.port, a.port);
});
