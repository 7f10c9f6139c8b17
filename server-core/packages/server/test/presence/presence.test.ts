import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../../../../tests/patience.ts';
import { createPresence } from '../../src/presence/index.ts';
import { createRules } from '../../src/rules.ts';
import { ANN, BOB, startLiveServer } from '../realtime/fixture.ts';

test('clients that report are online while a device is in use; older ones while a socket is open', async (t) => {
  const { presence, clock, store, connect, live, hub } = await startLiveServer(t);
  const start = clock.now;
  const old = await connect(ANN);
  clock.now += 5000;
  assert.deepEqual(presence.presenceOf(ANN), { online: true, lastSeen: clock.now });
  old.socket.close();
  await old.closed;
  await until(() => !live.isOpen(ANN));
  clock.now += 5000;
  assert.deepEqual(presence.presenceOf(ANN), { online: false, lastSeen: start + 5000 });

  presence.markActive(BOB, 'computer', true);
  const reported = clock.now;
  clock.now += 30_000;
  presence.markActive(BOB, 'phone', false);
  assert.equal(store.getLastSeen(BOB), reported, '"away" of a device that was not in use');
  assert.equal(presence.presenceOf(BOB).online, true);
  clock.now += 45_000;
  await connect(BOB);
  assert.deepEqual(presence.presenceOf(BOB), { online: false, lastSeen: reported });
  hub.close();
  assert.equal(store.getLastSeen(BOB), reported);

  presence.markActive(BOB, 'phone', true);
  store.putPrivacy(BOB, { blocked: [ANN] });
  assert.deepEqual(presence.presenceView(BOB, ANN), { online: false, lastSeen: 0, unknown: true });
  store.putPrivacy(BOB, { lastSeen: 'nobody' });
  assert.deepEqual(presence.presenceView(BOB, ANN), { online: false, lastSeen: 0, hidden: true });
  assert.equal(await presence.peerOnline(BOB), true);
});

test('after a restart a reporting user is offline until the next report', async (t) => {
  const home = await startLiveServer(t);
  home.presence.markActive(BOB, 'd', true);
  await home.connect(BOB);
  const { store, live, clock } = home;
  const restarted = createPresence({
    store,
    live,
    rules: createRules({ domain: 'here', admins: [], trustedProxies: [] }, ['here'], store),
    federation: { federationAsk: async () => null, askHome: async () => null },
    now: () => clock.now,
  });
  assert.equal(restarted.presenceOf(BOB).online, false);
});

test('a room counts its online participants, asking other servers once a minute at most', async (t) => {
  const { presence, elsewhere, clock, store } = await startLiveServer(t);
  const asked: string[] = [];
  elsewhere.ask = async (domain, _path, body) => {
    asked.push(`${domain} ${JSON.stringify(body)}`);
    if (domain === 'silent') return null;
    if (domain === 'older') return { status: 404, data: {} };
    return { status: 200, data: { presence: { 'a:far': { online: true } } } };
  };
  elsewhere.get = async (_domain, path) => {
    asked.push(path);
    return { status: 200, data: { online: true } };
  };
  presence.markActive(ANN, 'd', true);
  presence.markActive(BOB, 'd', true);
  store.putPrivacy(BOB, { lastSeen: 'nobody' });
  const older = Array.from({ length: 40 }, (_, i) => `u${i}:older`);
  const room = {
    id: 'r',
    owner: ANN,
    admins: [ANN, BOB],
    members: ['a:far', 'b:far', ...older],
    subscribers: ['c:silent'],
  };
  const readers = [room, room].map(presence.roomOnlineCountFresh);
  assert.deepEqual(await Promise.all(readers), [32, 32]);
  assert.equal(asked.length, 3 + 30);

  clock.now += 29_000;
  assert.equal(await presence.roomOnlineCountFresh({ ...room, members: [] }), 32, 'counted a moment ago');
  clock.now += 1000;
  asked.length = 0;
  await presence.roomOnlineCountFresh({ ...room, members: ['a:far'], subscribers: [] });
  assert.deepEqual(asked, [], 'known for less than a minute');

  const crowd = Array.from({ length: 2001 }, (_, i) => `x${i}:far`);
  clock.now += 60_000;
  assert.equal(await presence.roomOnlineCountFresh({ id: 'big', members: [...crowd, 'a:far'] }), 1);
  assert.deepEqual(asked, []);
  assert.equal(await presence.roomOnlineCountFresh(null), 0);
});
