import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createServer } from '@tarvesk/server';
import { emptyFolder } from '../../../../tests/folder.ts';
import { until } from '../../../../tests/patience.ts';
import { pruningArea } from '../src/pruning/area.ts';
import { keepMessage, makeRoom } from '../src/rooms/index.ts';
import { foreignId } from '../src/storage/index.ts';
import { DOMAIN, startFixture } from './http/fixture.ts';
import { historyOf } from './store/reading.ts';

const DAY = 86_400_000;
const [ANN, BOB, EVE, KIM] = ['ann:here', 'bob:here', 'eve:here', 'kim:here'];

test('messages of chats with auto-delete that are past their time go, and old records, but no chats at the start', async (t) => {
  const folder = emptyFolder(t);
  let now = Date.now();
  const start = async (historyRetention: string) => {
    const storePath = join(folder, 'store.db');
    const server = await createServer({
      domain: 'here',
      ports: [],
      storePath,
      historyRetention,
      now: () => now,
      log: () => {},
    });
    const stop = async () => {
      server.closeAll();
      await server.closed;
    };
    t.after(stop);
    return { ...server, stop };
  };

  const first = await start('forever');
  for (const [peer, ttl] of [
    [BOB, '1d'],
    [EVE, '1y'],
    [KIM, 'forever'],
  ] as const) {
    first.store.setDmRetention(ANN, peer, { ttl, owner: ANN });
    first.store.appendHistory(ANN, { envelope: { to: ANN, from: peer, msgId: `from ${peer}` } });
    first.store.appendHistory(ANN, { envelope: { to: ANN, from: ANN, sp: peer, msgId: `to ${peer}` } });
  }
  first.store.appendHistory(ANN, { roomId: '!r:x', envelope: { to: ANN, from: BOB, msgId: 'room' } });
  first.store.setDmRetention(ANN, 'abe:away', { ttl: '1d', owner: ANN });
  first.storage.putRaw('over', Buffer.from('x'), { dm: ['abe:away', ANN] });
  first.storage.putRaw('kept', Buffer.from('x'), { dm: [EVE, ANN] });
  first.store.fedPendingPut('id', '/p', 'hash');
  await first.stop();
  const held = (store: typeof first.store) => historyOf(store, ANN).map(({ msgId }) => msgId);

  now += 3 * DAY;
  const second = await start('forever');
  await until(() => second.store.fedPendingGet('id') === null);
  assert.equal(
    held(second.store).length,
    7,
    'a friend may have chosen to keep them while the server was off',
  );
  await second.pruneAll();
  const others = [`from ${EVE}`, `to ${EVE}`, `from ${KIM}`, `to ${KIM}`, 'room'];
  assert.deepEqual(held(second.store), others);
  assert.equal(second.store.isPurged(ANN, `from ${BOB}`, BOB), true);
  assert.deepEqual(
    ['over', 'kept'].map((id) => second.storage.has(id)),
    [false, true],
  );
  await second.stop();

  const third = await start('1d');
  await third.pruneAll();
  assert.deepEqual(held(third.store), others.slice(2), 'the maximum shortens periods, and sets none');
});

test('a room with a period loses its old posts, and its people hear which', async (t) => {
  const member = `ann:${DOMAIN}`;
  const frames: [string, { type: string; msgIds?: string[]; before?: number }][] = [];
  const live = {
    notifyEvent: (userId: string, frame: object) => void frames.push([userId, frame as never]),
    openAmong: (users: ReadonlySet<string>) => new Set(users),
  };
  const away: unknown[] = [];
  const peer = (_domain: string, path: string, body?: object) => {
    const { to, ev } = { to: '', ev: { msgIds: [] }, ...body };
    if (path.endsWith('channel-evt')) away.push([to, ev.msgIds]);
    return { status: 200, data: {} };
  };
  const server = await startFixture(() => [], { peer, replace: { live } });
  t.after(() => server.close());
  const { store, storage, clock, pruning } = server;
  const open = (name: string, retention?: string) => {
    const room = makeRoom({ type: 'group', name, creator: member, domain: DOMAIN, gk: true, now: clock.now });
    const pinned = [{ msgId: 'p0', by: member, at: 1 }];
    return keepMessage({ ...room, pinned, retention }, member, 'p1', { mediaIds: ['photo'], now: 1 });
  };
  const [timed, other] = [open('timed', '1d'), open('other')].map((room) => store.saveRoom(room));
  assert.ok(timed && other);
  for (const id of ['photo', 'old']) storage.putRaw(id, Buffer.from('x'), { room: timed.id });
  for (const { id } of [timed, other]) {
    for (let n = 0; n < 1236; n++) store.appendChannelPost(id, { msgId: `p${n}`, from: member });
    store.commentAdd(id, 'p1', { msgId: 'c', from: 'abe:away' });
  }
  clock.now += DAY + 1;
  store.appendChannelPost(timed.id, { msgId: 'young', from: member });

  assert.equal((await pruning.pruneAll()).journal, 1235);
  assert.deepEqual([storage.has('photo'), storage.has('old')], [true, false], 'a kept post keeps its files');
  const left = (roomId: string) => store.channelHistory(roomId).map(({ msgId }) => msgId);
  assert.deepEqual(left(timed.id), ['p1', 'young']);
  assert.equal(left(other.id).length, 1236);
  assert.deepEqual(
    [timed, other].map(({ id }) => store.commentCount(id, 'p1')),
    [0, 1],
  );
  const room = store.getRoom(timed.id);
  assert.deepEqual([room?.pinned, room?.keep?.length], [[], 1]);
  const told = frames.filter(([userId, { type }]) => userId === member && type === 'room-pruned');
  assert.deepEqual(
    told.map(([, { msgIds, before }]) => [msgIds?.length, before]),
    [
      [500, clock.now - DAY],
      [500, clock.now - DAY],
      [235, clock.now - DAY],
    ],
  );
  assert.equal(frames.filter(([, { type }]) => type === 'room-settings').length, 1);
  await server.services.rooms.eventsSettled();
  assert.deepEqual(
    away,
    [['abe:away', ['c']]],
    "an author's homeserver has his files, also when he has left",
  );
});

test('saved periods begin a pass of their own when one is running', async (t) => {
  const server = await startFixture(() => []);
  t.after(() => server.close());
  const { store, clock, pruning } = server;
  const me = `ann:${DOMAIN}`;
  const running = pruning.pruneAll();
  store.appendHistory(me, { envelope: { to: me, from: `bob:${DOMAIN}`, msgId: 'old' } });
  store.setDmRetention(me, `bob:${DOMAIN}`, { ttl: '1h', owner: me });
  clock.now += DAY;
  const afresh = pruning.pruneSome(60_000);
  await running;
  assert.equal((await afresh).history, 1);
});

test("members' copies of a group elsewhere go by its period, but for what is kept there", async (t) => {
  const clock = { now: Date.now() };
  const server = await createServer({ domain: 'here', ports: [], now: () => clock.now, log: () => {} });
  t.after(() => server.closeAll());
  const { store, storage } = server;
  const room = { id: '!room:away', type: 'group', gk: true, owner: 'abe:away', retention: '1d' };
  store.setAwayPlace(ANN, room.id, 'in');
  store.noteAwayPeriod(ANN, { ...room, retention: '2d', keep: [{ msgId: 'kept' }] });
  // The view of another member who may not read the kept post. The period in it is newer.
  store.noteAwayPeriod(ANN, { ...room, keep: [] });
  // A view without members, as strangers get it. The user is in no room with this id.
  store.noteAwayPeriod(ANN, { ...room, owner: '', retention: null });
  store.noteAwayPeriod(BOB, { ...room, retention: null });
  for (const msgId of ['old', 'kept']) {
    store.appendHistory(ANN, { roomId: room.id, envelope: { to: ANN, from: 'abe:away', msgId } });
    store.appendHistory(ANN, { roomId: room.id, envelope: { to: ANN, from: ANN, msgId: `own-${msgId}` } });
    storage.putRaw(`of-${msgId}`, Buffer.from('x'), { room: room.id, msg: msgId });
  }
  clock.now += 2 * DAY;
  const { history, groupMedia } = await server.pruneAll();
  assert.deepEqual([history, groupMedia], [2, 1]);
  assert.deepEqual(
    historyOf(store, ANN).map(({ msgId }) => msgId),
    ['kept', 'own-kept'],
  );

  for (const retention of ['x'.repeat(9999), 'forever']) {
    store.noteAwayPeriod(ANN, { ...room, retention });
    assert.deepEqual(store.timedAwayRooms(), []);
  }
});

test('the homes of groups are asked for their periods before anything is deleted', async (t) => {
  const [kept, timed] = ['!kept:away', '!timed:silent'] as const;
  const view = { id: kept, type: 'group', owner: 'abe:away', retention: 'forever' };
  const server = await startFixture(() => [], {
    peer: (domain, path) =>
      domain === 'away' && path.endsWith('room-op') ? { status: 200, data: view } : null,
  });
  t.after(() => server.close());
  const { store, storage, clock } = server;
  const { userId } = server.user('ann');
  for (const id of [kept, timed]) {
    store.setAwayPlace(userId, id, 'in');
    store.noteAwayPeriod(userId, { ...view, id, retention: '1d' });
    storage.putRaw(id.slice(1, 5), Buffer.from('x'), { room: id });
  }
  clock.now += 2 * DAY;
  await pruningArea(server).jobs?.[0]?.run();
  assert.deepEqual(
    Array.from(storage.index, ([id]) => id),
    ['kept'],
  );
});

test('files of direct chats go when those who read them here have ended their accounts', async (t) => {
  const server = await startFixture(() => []);
  t.after(() => server.close());
  const { store, storage, clock, pruning } = server;
  const [ann, bob, eve, kim] = ['ann', 'bob', 'eve', 'kim'].map((name) => server.user(name).userId);
  const abe = 'abe:away';
  const sent = foreignId('sent', 'away');
  for (const [id, dm] of [
    ['both', [ann, bob]],
    ['one', [ann, eve]],
    ['heir', [ann, kim]],
    ['own', [abe, ann]],
    [sent, [abe, ann]],
    [foreignId('read', 'away'), [abe, eve]],
  ] as const)
    storage.putRaw(id, Buffer.from('x'), { dm });
  for (const userId of [ann, bob, kim]) {
    store.endAccount(String(userId));
    store.putTombstone(String(userId), userId === kim ? { heir: eve } : {});
  }
  clock.now += 10_000;
  assert.equal((await pruning.pruneAll()).dmMedia, 2);
  assert.deepEqual([storage.has('both'), storage.has(sent)], [false, false]);
});
