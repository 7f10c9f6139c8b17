/*
 * Checks UDP links between two participants with real sockets on the local machine, together with
 * the reflector and the relay that help them. The first tests follow a link to its path, directly
 * or through the relay, and feed it addresses and datagrams that it must ignore. Then the cutting
 * of frames into chunks and their reassembly are tested without a network, and at the end the
 * ranking of nodes by their answer time. Links in one test share a connection id, by which they
 * count as the two ends of one call.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createRendezvous, createUdpRelay } from '@tarvesk/relay';
import {
  createUdpLink,
  cutFrame,
  INNER_MEDIA,
  INNER_PROBE,
  pingNodes,
  Reasm,
  type UdpLink,
  type UdpLinkOptions,
  type UdpPath,
  wrapQuic,
} from '@tarvesk/transport';
import { openUdpSocket } from '@tarvesk/transport/server';
import { until } from '../../../../tests/patience.ts';

/**
 * Port 0 lets the system choose a free port, which the tests then read from the started service.
 */
const LOCAL = { host: '127.0.0.1', port: 0, log: () => {} };
const connId = Buffer.from('0123456789');

/**
 * Starts a link and keeps its first path and its first frame as promises. Later ones change
 * nothing, because a promise settles once.
 */
async function startLink(t: TestContext, options: Partial<UdpLinkOptions> = {}) {
  const [ready, frame] = [Promise.withResolvers<UdpPath>(), Promise.withResolvers<Uint8Array>()];
  const link = createUdpLink?.({ connId, onReady: ready.resolve, onFrame: frame.resolve, ...options });
  assert.ok(link);
  t.after(link.close);
  await link.begin();
  return { link, ready: ready.promise, frame: frame.promise };
}

async function reflexiveOf(link: UdpLink): Promise<string> {
  await until(() => link.reflexive());
  return link.reflexive() ?? '';
}

test('two links that know each other’s addresses meet directly', async (t) => {
  const reflector = await createRendezvous(LOCAL);
  t.after(reflector.close);
  const options = { reflectHost: 'localhost', reflectPort: reflector.port };
  const [a, b] = [await startLink(t, options), await startLink(t, options)];
  const addresses = [await reflexiveOf(a.link), await reflexiveOf(b.link)] as const;
  assert.ok(a.link.candidates().split('\n').includes(addresses[0]));
  // The first two entries lead nowhere, one of them having port 0. They must not keep the link
  // from using the third.
  a.link.addPeerCandidates(`example.org:1, 1.2.3.4:0,${addresses[1]}`);
  b.link.addPeerCandidates(addresses[0]);
  assert.deepEqual(await Promise.all([a.ready, b.ready]), ['direct', 'direct']);
  // A link may be ready before it is confirmed, so this is awaited separately.
  await until(() => a.link.confirmed && b.link.confirmed);

  const frame = Buffer.from(Array.from({ length: 2500 }, (_, i) => i));
  a.link.send(frame);
  // An empty frame must arrive as a frame of length 0, not get lost.
  b.link.sendFrame(new Uint8Array());
  assert.deepEqual(Buffer.from(await b.frame), frame);
  assert.equal((await a.frame).length, 0);
  // A chunk carries up to 1,100 bytes, and the number of chunks stands in one byte. 255 chunks
  // hold 280,500 bytes, so one byte more can't be sent.
  assert.throws(() => a.link.send(new Uint8Array(255 * 1100 + 1)), RangeError);
});

test('two links that find no way meet on the relay; one alone never calls it a path', async (t) => {
  const relay = await createUdpRelay(LOCAL);
  t.after(relay.close);
  const options = { relay: { host: '127.0.0.1', port: relay.port }, relayAfterMs: 20 };
  const a = await startLink(t, options);
  await until(() => relay.pairs.size !== 0);
  a.link.send(Buffer.from('никому'));
  // The relay knows the first link now, but has nobody to pass its datagrams to and sends nothing
  // back. Without an echo from a peer, the link has no path.
  assert.deepEqual([a.link.path, a.link.confirmed], [null, false]);

  // The second link's first datagram takes the free place in the pair, and from then on each hears
  // the other.
  const b = await startLink(t, options);
  assert.deepEqual(await Promise.all([a.ready, b.ready]), ['relay', 'relay']);
  a.link.send(Buffer.from('через реле'));
  assert.equal(Buffer.from(await b.frame).toString(), 'через реле');
});

test('an address that can be none is passed over', async (t) => {
  // A port above 65,535, a fractional port, and a host name with a null character. None of them
  // may make the link or the ping throw.
  for (const [host, port] of [
    ['127.0.0.1', 99_999],
    ['127.0.0.1', 0.5],
    ['a\0b', 1],
  ] as const) {
    const { link } = await startLink(t, {
      reflectHost: host,
      reflectPort: port,
      relay: { host, port },
      relayAfterMs: 0,
    });
    assert.equal(link.confirmed, false);
    // Two nodes, because a single one isn't measured: as the last test shows, it comes back with
    // `rtt` 0 even if it is silent.
    const nodes = [1, 2].map(() => ({ host, rzPort: port }));
    for (const { rtt } of await pingNodes(nodes, { timeoutMs: 20 })) assert.equal(rtt, null);
  }
});

test('datagrams of others and malformed ones change nothing', async (t) => {
  const { link, ready, frame } = await startLink(t);
  // The link's own port, taken from its first candidate. Candidates name no loopback address, so a
  // machine without another interface has none, and the test is skipped.
  const port = Number((link.candidates() || '').split('\n')[0]?.split(':').pop());
  if (!port) return t.skip('no network interface but the local one');
  const stranger = await openUdpSocket(() => {}, LOCAL);
  t.after(stranger.close);
  const say = (datagram: Uint8Array) => stranger.send(datagram, { address: '127.0.0.1', port });
  // Too short, then with a foreign connection id, then with the right id but an inner type that
  // the link must ignore.
  say(Buffer.alloc(5));
  say(wrapQuic(Buffer.from('another!'), 0, INNER_PROBE));
  say(wrapQuic(connId, 0, 77));
  // Media proves that the path works, but not yet where to send.
  say(wrapQuic(connId, 0, INNER_MEDIA, cutFrame(Buffer.from('звук'), 0)[0]));
  assert.equal(await ready, 'direct');
  assert.equal(Buffer.from(await frame).toString(), 'звук');
  assert.equal(link.confirmed, false);
});

test('frames come together from chunks in any order, within bounds', () => {
  const frame = Buffer.from(Array.from({ length: 2500 }, (_, i) => i));
  // The id 0x0107 is written low byte first, as 7 and 1. Then come the chunk's index and the
  // number of chunks, and 2,500 bytes split into 1,100, 1,100 and 300.
  const chunks = cutFrame(frame, 0x0107);
  assert.deepEqual(
    chunks.map((chunk) => [...chunk.subarray(0, 4), chunk.length - 4]),
    [
      [7, 1, 0, 3, 1100],
      [7, 1, 1, 3, 1100],
      [7, 1, 2, 3, 300],
    ],
  );
  const [first = frame, second = frame, third = frame] = chunks;
  const reassembly = new Reasm();
  // Four chunks have come, but two are repeats. Counting them instead of the distinct indexes
  // would complete the frame without its middle.
  for (const chunk of [third, first, first, third]) assert.equal(reassembly.accept(chunk), null);
  assert.deepEqual(Buffer.from(reassembly.accept(second) ?? []), frame);
  // A late repeat must not deliver the finished frame a second time.
  assert.equal(reassembly.accept(second), null);

  // In turn: nothing, an incomplete header, a count of 0, an index of 2 where just 0 and 1 exist,
  // and a payload of 1,101 bytes.
  for (const bad of [[], [1, 0, 0], [1, 0, 0, 0], [1, 0, 2, 2], [1, 0, 0, 1, ...new Array(1101).fill(0)]])
    assert.equal(reassembly.accept(Uint8Array.from(bad)), null);

  let now = 0;
  const longCall = new Reasm(() => now);
  longCall.accept(first);
  // An id has two bytes, so a long call uses it again. Ten minutes later the old first chunk must
  // not be joined with the chunks of a newer frame.
  now = 600_000;
  const [, ...rest] = cutFrame(frame, 0x0107);
  for (const chunk of rest) assert.equal(longCall.accept(chunk), null, 'the id is that of a new frame');

  const forgetful = new Reasm();
  // 1,200 bytes make two chunks each. Of the 65 frames begun, 64 are remembered, and the one with
  // id 0 is forgotten.
  const halves = Array.from({ length: 65 }, (_, id) => cutFrame(frame.subarray(0, 1200), id));
  for (const [half = frame] of halves) forgetful.accept(half);
  // The forgotten frame gets its second half last. Coming first, that half could begin a new entry
  // and push out a frame that is still waited for.
  const whole = halves.toReversed().map(([, half = frame]) => forgetful.accept(half) !== null);
  assert.deepEqual(whole, [...new Array(64).fill(true), false]);
});

test('the nearest node comes first, silent ones last and in their order', async (t) => {
  const reflector = await createRendezvous(LOCAL);
  t.after(reflector.close);
  const silent = await openUdpSocket(() => {}, LOCAL);
  t.after(silent.close);
  const node = (country: string, rzPort: number) => ({ host: '127.0.0.1', rzPort, country });
  // The node that answers stands last, so its first place in the result can't come from the order
  // of the list.
  const nodes = [node('AA', silent.port), node('BB', silent.port), node('CC', reflector.port)];
  const measured = await pingNodes(nodes, { timeoutMs: 1500 });
  assert.deepEqual(
    measured.map(({ country, rtt }) => [country, rtt === null]),
    [
      ['CC', false],
      ['AA', true],
      ['BB', true],
    ],
  );
  assert.deepEqual(await pingNodes([node('AA', silent.port)]), [{ ...node('AA', silent.port), rtt: 0 }]);
});
