import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { Call } from '@tarvesk/client/call';
import { randomBytes } from '@tarvesk/crypto/bytes';
import { ensureOwnCert, tlsPair } from '@tarvesk/platform/tls-cert';
import { createRelay } from '@tarvesk/relay';
import { emptyFolder } from './folder.ts';
import { eventually } from './homeserver-process.ts';
import { arrivedAudio, BOB, bothHear, hearsSignal, twoCallers } from './two-callers.ts';

test('a call finds its way through every change of the network', async (t) => {
  const callers = await twoCallers(t, 1);
  const { alice, bob } = callers;
  const { callId, a, b } = await callers.connect({ video: true });
  const areOn = (path: string) => eventually(async () => a.path === path && b.path === path, Boolean);
  await bothHear(callers, performance.now());
  await areOn('udp');

  // Alice's voice goes over UDP alone, and not over the relay as well, also while Bob is muted.
  await eventually(async () => a.transportInfo().udpActive && b.transportInfo().udpActive, Boolean);
  assert.ok(a.conn);
  const relayed = t.mock.method(a.conn, 'sendFrame').mock;
  bob.talk.stop();
  // On a busy machine frames get lost without this network's doing. Then both ways are used for a while.
  const relayedIn = async (ms: number) => {
    const before = relayed.callCount();
    await pause(ms);
    return relayed.callCount() - before;
  };
  await eventually(
    () => relayedIn(4000),
    (frames) => frames < 20,
  );
  assert.equal(a.path, 'udp');
  bob.talk.speak(b, { video: true });

  alice.network.weather.loss = 0.1;
  // On a busy machine frames get lost for some seconds without this network's doing.
  await eventually(
    () => arrivedAudio(callers),
    (share) => share >= 0.95,
  );
  alice.network.weather.loss = 0;

  // Alice changes networks. Her old connections stay open and silent, also that to her homeserver.
  const movedAt = performance.now();
  await alice.network.move();
  await areOn('relay');
  const moved = await bothHear(callers, movedAt);
  await areOn('udp');

  const blockedAt = performance.now();
  bob.network.weather.udpUpBlocked = true;
  await areOn('relay');
  const blocked = await bothHear(callers, blockedAt);
  t.diagnostic(
    `without sound: ${Math.round(moved)} ms after the move, ${Math.round(blocked)} ms with UDP blocked one way`,
  );
  assert.ok(moved < 10_000 && blocked < 3500);

  await alice.device.client.hangupCall(BOB, callId);
  await hearsSignal(bob.device, callId, 'hangup');
});

test('legs meet on a stealth relay, which wants its key and the ticket', async (t) => {
  const folder = emptyFolder(t);
  const relay = await createRelay({
    psk: 'shared',
    host: '127.0.0.1',
    tls: tlsPair(ensureOwnCert(folder) ?? undefined),
    verify: (_callId, ticket) => ticket === 'permit',
    log() {},
  });
  t.after(relay.close);
  const shared = {
    callId: 'c1',
    mediaKey: randomBytes(32),
    relays: [`stealth://127.0.0.1:${relay.port}`],
    relayPsk: 'shared',
    coverName: 'img.example.net',
    ticket: 'permit',
  };
  const leg = async (more: object = {}) => {
    const heard: string[] = [];
    const log: string[] = [];
    const onMedia = (payload: Uint8Array) => heard.push(Buffer.from(payload).toString());
    const call = new Call({ ...shared, onMedia, log: (line) => log.push(line), ...more });
    t.after(() => call.hangup());
    return { call: await call.connect(), heard, log };
  };
  const [anna, boris] = [await leg(), await leg()];
  await eventually(
    async () => anna.call.sendMedia(Buffer.from('слышно?')),
    () => boris.heard.length > 0,
  );
  for (const refused of [await leg({ ticket: null }), await leg({ relayPsk: 'other' })]) {
    await eventually(
      async () => refused.log,
      (log) => log.some((line) => line.includes('закрыло')),
    );
    assert.deepEqual(refused.heard, []);
  }
});
