import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { type TestContext, test } from 'node:test';
import { Call, type CallOptions, parseRelay, takeCallTraffic } from '@tarvesk/client/call';
import { randomBytes } from '@tarvesk/crypto/bytes';
import { WebSocketServer } from 'ws';
import { connectRelayWs } from '../src/client/calls/leg/index.ts';
import { lossWatch } from '../src/client/calls/leg/loss.ts';
import { playout } from '../src/client/calls/leg/playout.ts';
import { relayLinks } from '../src/client/calls/leg/relay-links.ts';
import type { RelayLinkEvents } from '../src/client/calls/leg/types.ts';
import { udpUpgrade } from '../src/client/calls/leg/udp-upgrade.ts';
import { callRelay } from './support/call-relay.ts';
import { until } from './support/post-office.ts';

const DEAD = 'ws://127.0.0.1:1/';
const speech = (text: string): Uint8Array => Buffer.from(text);

function callLegs(t: TestContext, now?: () => number) {
  const shared = { callId: 'c1', mediaKey: randomBytes(32), ticket: 'permit' };
  return async (relays: string[], more: Partial<CallOptions> = {}) => {
    const heard: string[] = [];
    const onMedia = (payload: Uint8Array) => heard.push(Buffer.from(payload).toString());
    const call = await new Call({ ...shared, relays, onMedia, ...more }, now).connect();
    t.after(() => call.hangup());
    return { call, heard };
  };
}

test('relay addresses in all their forms', () => {
  for (const [text, expected] of [
    ['WSS://x.org/r', { ws: true, url: 'WSS://x.org/r' }],
    ['stealth://10.0.0.5', { host: '10.0.0.5', port: 8810 }],
    [':9000', { host: '127.0.0.1', port: 9000 }],
    [null, { host: '127.0.0.1', port: 8810 }],
  ] as const)
    assert.deepEqual(parseRelay(text), expected);
});

test('sides that reach different relays of the list hear each other, also after the relays have cut them off', async (t) => {
  const [first, second] = [await callRelay(t), await callRelay(t)];
  const leg = callLegs(t);
  const anna = await leg([first.url, second.url]);
  const boris = await leg([DEAD, second.url]);
  assert.deepEqual([anna.call.relayUsed, boris.call.relayUsed], [first.url, second.url]);
  await until(() => anna.call.transportInfo().relayLinks === 2);
  assert.deepEqual(await until(() => second.joins[0]), { callId: 'c1', ticket: 'permit' });

  // What is said before the other side has joined is lost.
  const say = (from: Call, to: { heard: string[] }) => {
    to.heard.length = 0;
    return until(() => {
      from.sendMedia(speech('слышно?'));
      return to.heard.length > 0;
    });
  };
  await say(anna.call, boris);
  await say(boris.call, anna);

  for (const relay of [first, second]) relay.cut();
  await until(() => boris.call.transportInfo().relayLinks === 0);
  await until(
    () => anna.call.transportInfo().relayLinks === 2 && boris.call.transportInfo().relayLinks === 1,
  );
  await say(anna.call, boris);
});

test('a change of network is noticed within eight seconds, while it rings and while the other side is muted', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let now = 0;
  const pass = (ms: number) => {
    for (const end = now + ms; now < end; ) {
      now += 500;
      t.mock.timers.tick(500);
    }
  };
  const relay = await callRelay(t);
  const leg = callLegs(t, () => now);
  const anna = await leg([relay.url]);
  pass(20_000);
  relay.silence();
  const boris = await leg([relay.url]);
  const bothHear = async () => {
    for (const [from, to] of [
      [anna, boris],
      [boris, anna],
    ] as const) {
      to.heard.length = 0;
      await until(() => {
        from.call.sendMedia(speech('слышно?'));
        return to.heard.length > 0;
      });
    }
  };
  pass(8000);
  await bothHear();

  const joins = relay.joins.length;
  for (let second = 0; second < 60; second += 2) {
    const before = [anna, boris].map(({ call }) => ({ call, rawIn: call.rawIn }));
    pass(2000);
    await until(() => before.every(({ call, rawIn }) => call.rawIn > rawIn));
  }
  assert.equal(relay.joins.length, joins, 'a muted side is still there');
  relay.silence();
  pass(8000);
  await bothHear();
});

test('a leg takes only what the other side sealed, and tells a keyframe request at once', async (t) => {
  takeCallTraffic();
  const relay = await callRelay(t, { reflects: true });
  const leg = callLegs(t);
  const control: string[] = [];
  const anna = await leg([relay.url]);
  const boris = await leg([relay.url], {
    onCtrl: (payload) => control.push(Buffer.from(payload).toString('hex')),
  });
  const stranger = await leg([relay.url], { mediaKey: randomBytes(32) });
  await until(() => relay.joins.length === 3);
  stranger.call.sendMedia(speech('чужой'));
  anna.call.sendMedia(speech('свой'));
  anna.call.requestKeyframe();
  await until(() => control.length > 0 && anna.call.rawIn === 3);
  assert.deepEqual([anna.heard, boris.heard, control], [[], ['свой'], ['0701']]);
  assert.deepEqual([anna.call.badIn, boris.call.badIn], [3, 1]);
  assert.ok(takeCallTraffic().tx > 0);
  assert.deepEqual(takeCallTraffic(), { rx: 0, tx: 0 });
  anna.call.hangup();
  anna.call.sendMedia(speech('поздно'));
});

test('a relay that sends more than relays carry is left before it fills the memory', async (t) => {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  t.after(() => server.close());
  await once(server, 'listening');
  server.on('connection', (socket) => socket.send(Buffer.alloc(2 * 1024 * 1024 + 1)));
  const { port } = server.address() as AddressInfo;
  const { promise: left, resolve } = Promise.withResolvers<void>();
  await connectRelayWs(`ws://127.0.0.1:${port}/`, () => assert.fail('was taken'), resolve);
  await left;
});

test('a hang-up ends a connection that is still being made', async (t) => {
  const silent = createServer().listen(0, '127.0.0.1');
  t.after(() => silent.close());
  await once(silent, 'listening');
  const call = new Call({
    callId: 'c1',
    mediaKey: randomBytes(32),
    relays: [`stealth://127.0.0.1:${(silent.address() as AddressInfo).port}`],
    relayPsk: 'shared',
  });
  const connecting = call.connect();
  const [opened] = await once(silent, 'connection');
  call.hangup();
  await assert.rejects(connecting, /завершён/);
  await once(opened.resume(), 'close');
  await assert.rejects(
    new Call({ callId: 'c1', mediaKey: randomBytes(32) }).connect(),
    /нет доступного relay/,
  );
});

test('speech comes in order, without waiting long for what is lost, and from one side at a time', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let now = 0;
  const heard: string[] = [];
  const sound = playout(
    (payload) => heard.push(Buffer.from(payload).toString()),
    () => now,
  );
  const say = (ssrc: number, ...numbers: number[]) => {
    for (const idx of numbers) sound.take({ ssrc, idx, timestamp: 0, payload: speech(`${ssrc}/${idx}`) });
  };
  const pass = (ms: number) => {
    now += ms;
    t.mock.timers.tick(ms);
    return heard.splice(0);
  };
  say(1, 0, 2, 1);
  assert.deepEqual(pass(0), ['1/0', '1/1', '1/2']);
  say(1, 4);
  assert.deepEqual(pass(150), []);
  say(1, 6);
  assert.deepEqual(pass(50), ['1/4'], 'the later packet still has a chance');
  assert.deepEqual(pass(150), ['1/6']);
  say(2, 0);
  assert.deepEqual(pass(1000), [], 'another device speaks while the first is still there');
  say(2, 1);
  assert.deepEqual(pass(200), ['2/1'], 'the first has fallen silent');
});

test('a leg notices that packets get lost, on its own way and on the other', () => {
  const numbers = Array.from({ length: 250 }, (_, idx) => idx);
  for (const [name, arriving, expected] of [
    ['all in order', numbers, false],
    ['one lost', numbers.filter((idx) => idx !== 50), false],
    ['a pause', numbers.map((idx) => (idx < 90 ? idx : idx + 500)), false],
    ['every twentieth lost', numbers.filter((idx) => idx % 20), true],
    ['each twice: the other side misses some', numbers.flatMap((idx) => [idx, idx]), true],
  ] as const) {
    const loss = lossWatch(() => 0);
    for (const idx of arriving) loss.heard({ ssrc: 1, idx });
    assert.equal(loss.isHigh, expected, name);
  }
});

/** Two people who speak all the time, over a line whose buffers hold a second. Gives each one's delay at the end, ms. */
function delaysAfterLoss(kbits: readonly [number, number]): number[] {
  let now = 0;
  const sides = kbits.map((rate) => ({
    rate,
    watch: lossWatch(() => now),
    freeAt: 0,
    delay: 0,
    line: [] as { at: number; idx: number }[],
  }));
  const FRAME_BITS = 1240;
  let dice = 7;
  const isLost = () => {
    dice = (dice * 16_807) % 2_147_483_647;
    return now > 20_000 && now < 34_000 && dice % 20 === 0;
  };
  for (let idx = 0; now < 90_000; idx++, now += 20) {
    for (const [i, { rate, watch, line }] of sides.entries()) {
      const side = sides[i] as (typeof sides)[number];
      const peer = sides[1 - i] as (typeof sides)[number];
      for (const number of watch.isHigh ? [idx, idx - 1] : [idx]) {
        const start = Math.max(now, side.freeAt);
        if (isLost() || start - now > 1000) continue;
        side.freeAt = start + FRAME_BITS / rate;
        side.delay = side.freeAt - now;
        line.push({ at: side.freeAt + 80, idx: number });
      }
      const until = now;
      for (let next = line[0]; next && next.at <= until + 20; next = line[0]) {
        line.shift();
        now = next.at;
        peer.watch.heard({ ssrc: i, idx: next.idx });
      }
      now = until;
    }
  }
  return sides.map(({ delay }) => delay);
}

test('clocks that run apart are no queue, however long the call', () => {
  let now = 0;
  const loss = lossWatch(() => now);
  for (let idx = 0; idx < 600_000; idx++, now += 20.002) if (idx % 20) loss.heard({ ssrc: 1, idx });
  assert.ok(loss.isHigh);
});

test('after a spell of loss a call is as quick as before', () => {
  for (const line of [
    [100, 100],
    [100, 5000],
    [5000, 100],
  ] as const) {
    for (const delay of delaysAfterLoss(line))
      assert.ok(delay < 50, `${line.join(' and ')} kbit/s: ${delay} ms`);
  }
});

test('whoever answers after long ringing still learns where the caller can be reached', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  let now = 0;
  let sent = 0;
  const settings = { reflect: '127.0.0.1', reflectPort: 9, relay: null };
  const ignore = () => {};
  const hooks = { onFrame: ignore, setPath: ignore, log: ignore, sendCtrl: () => void sent++ };
  const udp = udpUpgrade({ settings, mediaKey: randomBytes(32), ...hooks }, () => now);
  t.after(udp.close);
  await udp.begin();
  const pass = async (ms: number) => {
    for (const end = now + ms; now < end; now += 100) {
      t.mock.timers.tick(100);
      await new Promise(setImmediate);
    }
    return sent;
  };
  const whileRinging = await pass(20_000);
  if (whileRinging === 0) return t.skip('no network interface but the local one');
  assert.equal(whileRinging, 7);
  const addresses = Buffer.from('127.0.0.1:9');
  udp.addPeerCandidates(addresses);
  await pass(5000);
  udp.addPeerCandidates(addresses);
  assert.equal(await pass(20_000), 14, 'once is enough');
});

test('where UDP stays blocked, two legs try a new link every ten seconds', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  let now = 0;
  const legs: ReturnType<typeof udpUpgrade>[] = [];
  const links = [new Set<string>(), new Set<string>()];
  for (const [me, other] of [
    [0, 1],
    [1, 0],
  ] as const) {
    const hooks = {
      onFrame() {},
      setPath() {},
      log() {},
      sendCtrl(payload: Uint8Array) {
        links[me]?.add(Buffer.from(payload).toString());
        // The two links have different keys, so the addresses lead nowhere.
        setTimeout(() => legs[other]?.addPeerCandidates(payload.subarray(2)), 100);
      },
    };
    const settings = { reflect: '127.0.0.1', reflectPort: 9, relay: null };
    legs.push(udpUpgrade({ settings, mediaKey: randomBytes(32), ...hooks }, () => now));
  }
  t.after(() => {
    for (const leg of legs) leg.close();
  });
  for (const leg of legs) await leg.begin();
  // Until now both legs have heard each other over UDP.
  for (const leg of legs) leg.heard({ ssrc: 1, idx: 1, timestamp: 0, payload: speech('') });
  for (; now < 100_000; now += 100) {
    t.mock.timers.tick(100);
    await new Promise(setImmediate);
  }
  const counts = links.map(({ size }) => size);
  if (counts.includes(0)) return t.skip('no network interface but the local one');
  assert.ok(
    counts.every((count) => count > 5 && count < 10),
    `${counts} links`,
  );
});

test('a relay that does not answer holds up the next one for a second', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const silent = Promise.withResolvers<never>();
  const links = relayLinks({
    candidates: [DEAD, 'ws://127.0.0.1:2/'],
    open: async (address) =>
      address.ws && address.url === DEAD
        ? silent.promise
        : { sendFrame() {}, backlogBytes: () => 0, close() {} },
    join() {},
    onFrame() {},
    log() {},
  });
  t.after(links.close);
  const connected = links.connect();
  await new Promise(setImmediate);
  assert.equal(links.used, null);
  t.mock.timers.tick(1000);
  await connected;
  assert.equal(links.used, 'ws://127.0.0.1:2/');
  silent.reject(new Error('timeout'));
});

test('a relay that was away for a minute carries control again; one that never helped is left alone', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  for (const [hasHelped, comesBack] of [
    [true, 1],
    [false, 0],
  ] as const) {
    let isAway = false;
    let on: RelayLinkEvents | undefined;
    const links = relayLinks({
      candidates: [DEAD],
      async open(_address, events) {
        if (isAway) throw new Error('away');
        on = events;
        return { sendFrame() {}, backlogBytes: () => 0, close() {} };
      },
      join() {},
      onFrame: (_frame, accept) => accept(),
      log() {},
    });
    t.after(links.close);
    await links.connect();
    if (hasHelped) on?.frame(speech('алло'));
    isAway = true;
    on?.closed();
    for (let second = 0; second < 90; second++) {
      if (second === 60) isAway = false;
      t.mock.timers.tick(1000);
      await new Promise(setImmediate);
    }
    assert.equal(links.count, comesBack);
  }
});
