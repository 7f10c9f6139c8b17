import assert from 'node:assert/strict';
import { once } from 'node:events';
import { request } from 'node:http';
import { after, test } from 'node:test';
import { until } from '../../../../../tests/patience.ts';
import { type AccountEnd, createAccountEnd } from '../../src/account-end/index.ts';
import { accountEndRoutes } from '../../src/http/account-end/index.ts';
import { accountRoutes } from '../../src/http/accounts/index.ts';
import { peopleRoutes } from '../../src/http/people/index.ts';
import { makeRoom } from '../../src/rooms/index.ts';
import { chatNamed } from '../../src/storage/index.ts';
import { DOMAIN, PASSWORD, startFixture } from '../http/fixture.ts';
import { historyOf } from '../store/reading.ts';

const DAY = 86_400_000;
const WEEK = 7 * DAY;

/** The frames that were sent to each user's devices. */
const frames: [string, Record<string, unknown>][] = [];
const closed: string[] = [];
const remoteOps: string[] = [];
/** What happens while another server is asked about its room. */
let meanwhile: () => unknown = () => {};

const server = await startFixture(
  (services) => [...accountRoutes(services), ...accountEndRoutes(services), ...peopleRoutes(services)],
  {
    cfg: { admins: ['root:here.test'] },
    peer: (_domain, path, body) => {
      if (path.includes('/peer-state?'))
        return { status: 200, data: { state: path.includes('gone') ? 'user-deleted' : 'ok' } };
      const { op } = (body ?? {}) as { op?: string };
      if (!path.endsWith('room-op') || !op) return null;
      remoteOps.push(op);
      meanwhile();
      return { status: 200, data: op === 'get' ? { owner: 'x:far.test', members: [] } : { ok: true } };
    },
    replace: {
      live: {
        notifyEvent: (userId, frame) => void frames.push([userId, frame]),
        closeDeadLogins: (userId) => void closed.push(userId),
      },
    },
  },
);
after(() => server.close());

const post = (path: string, token: string, body: object = {}) =>
  server.request('POST', path, { token, body });
const outcome = async (reply: ReturnType<typeof post>) => {
  const { status, body } = await reply;
  return body.code ? `${status} ${body.code}` : status;
};

function roomOf(owner: string, others: { admins?: string[]; members?: string[]; banned?: string[] } = {}) {
  const room = makeRoom({
    type: 'group',
    name: 'room',
    creator: owner,
    domain: DOMAIN,
    now: server.clock.now,
  });
  const members = [owner, ...(others.admins ?? []), ...(others.members ?? [])];
  server.store.saveRoom({ ...room, ...others, members, admins: [owner, ...(others.admins ?? [])] });
  return room.id;
}

test('a user leaves for good after a week, and nothing of the account comes back', async () => {
  const { store, clock } = server;
  const [ann, bob, eve, kim] = ['ann', 'bob', 'eve', 'kim'].map((name) => server.user(name)) as [
    ReturnType<typeof server.user>,
    ReturnType<typeof server.user>,
    ReturnType<typeof server.user>,
    ReturnType<typeof server.user>,
  ];
  store.putTombstone(kim.userId, { state: 'memorial' });
  store.addPeer(bob.userId, ann.userId);
  store.setProfile(ann.userId, { displayName: 'Ann', bio: 'here' });
  server.pushWake.registerPush(ann.userId, 'phone', 'https://push.test/a');
  store.credit(ann.userId, 5);
  const wished = roomOf(ann.userId, { admins: [bob.userId], members: [eve.userId] });
  const kept = roomOf(ann.userId, { members: [kim.userId, eve.userId] });
  const empty = roomOf(ann.userId, { members: [eve.userId], banned: [eve.userId] });
  server.storage.putRaw('photo', Buffer.from('photo'), { room: empty });

  for (const [secrets, expected] of [
    [{ authKey: 'a'.repeat(64) }, '409 auth-v1'],
    [{ password: 'wrong-password' }, '401 wrong-password'],
  ] as const) {
    assert.equal(await outcome(post('account/delete', ann.token, secrets)), expected);
  }
  const plan = {
    rooms: [
      { roomId: wished, action: 'transfer', to: eve.userId },
      { roomId: kept, action: 'delete' },
    ],
    remoteRooms: ['!abcd1234:far.test', 'no room'],
  };
  const asked = await post('account/delete', ann.token, { password: PASSWORD, ...plan });
  const deleteAt = clock.now + WEEK;
  assert.deepEqual(asked.body, {
    ok: true,
    deleteAt,
    graceMs: WEEK,
    warnings: [{ code: 'wallet', balance: 5 }],
  });
  const status = await server.request('GET', 'account/delete-status', { token: ann.token });
  assert.deepEqual(status.body, { deleteAt, requestedAt: clock.now, graceMs: WEEK });

  clock.now = deleteAt - 1;
  await server.accountEnd.runAccountDeletions();
  assert.equal(store.hasAccount(ann.userId), true, 'not a moment too early');
  frames.length = 0;
  clock.now = deleteAt;
  await server.accountEnd.runAccountDeletions();

  assert.deepEqual(remoteOps.splice(0), ['get', 'leave']);
  assert.equal(store.getRoom(wished)?.owner, eve.userId);
  assert.equal(store.getRoom(kept)?.owner, eve.userId, 'a memorial account inherits nothing');
  assert.equal(store.getRoom(kept)?.members.includes(ann.userId), false);
  assert.equal(store.getRoom(empty), null);
  assert.equal(server.storage.has('photo'), false);
  assert.deepEqual(
    frames.filter(([, { type }]) => type === 'peer-gone'),
    [[bob.userId, { type: 'peer-gone', userId: ann.userId, state: 'user-deleted', at: deleteAt }]],
  );
  assert.ok(closed.includes(ann.userId));
  assert.equal(store._meta(`wake:${ann.userId}`), null);
  assert.equal(await outcome(post('account/delete-cancel', ann.token)), 401);
  for (const [path, expected] of [
    ['login', '410 user-deleted'],
    ['register', '409 name-retired'],
  ] as const) {
    assert.equal(await outcome(post(path, '', { userId: ann.userId, password: PASSWORD })), expected);
  }
  const profile = await server.request('GET', `profile?userId=${ann.userId}`);
  assert.deepEqual([profile.body.deleted, profile.body.displayName, profile.body.bio], [true, '', '']);
  assert.deepEqual(store.halfErased(), []);
});

test('who comes back while rooms elsewhere are asked keeps account and rooms', async () => {
  const { store, clock } = server;
  const [{ userId, token }, heir] = [server.user('back'), server.user('heir')];
  const room = roomOf(userId, { members: [heir.userId] });
  assert.deepEqual((await post('account/delete-cancel', token)).body, { ok: true, cancelled: false });
  await post('account/delete', token, { password: PASSWORD, remoteRooms: ['!abcd1234:far.test'] });
  clock.now += WEEK;
  meanwhile = () => server.accountEnd.cancel(userId);
  await server.accountEnd.runAccountDeletions();
  meanwhile = () => {};
  assert.equal(store.getRoom(room)?.owner, userId);
  assert.deepEqual([store.hasAccount(userId), store.getTombstone(userId)], [true, null]);
});

test('an account that ends otherwise while rooms elsewhere are asked ends once', async () => {
  const { store } = server;
  const { userId } = server.user('twice');
  const remoteRooms = ['!abcd1234:far.test'];
  store._updateAccount(userId, { deletion: { requestedAt: 1, at: 1, remoteRooms } });
  meanwhile = () => server.accountEnd.close(userId, { reason: 'legacy', state: 'deleted', heir: 'heir' });
  await server.accountEnd.runAccountDeletions();
  meanwhile = () => {};
  assert.equal(store.getTombstone(userId)?.heir, 'heir');
});

test('a server that takes for ever over its rooms holds up only those who leave it', async (t) => {
  const { store, services } = server;
  const [slow, next] = [server.user('slow').userId, server.user('next').userId];
  store._updateAccount(slow, { deletion: { requestedAt: 1, at: 1, remoteRooms: ['!abcd1234:far.test'] } });
  store._updateAccount(next, { deletion: { requestedAt: 1, at: 2 } });
  const rooms = { ...services.rooms, clientRoomOp: () => new Promise<never>(() => {}) };
  t.mock.timers.enable({ apis: ['setTimeout'] });
  void createAccountEnd({ ...services, rooms }).runAccountDeletions();
  t.mock.timers.tick(30_000);
  await until(() => store.getTombstone(next)?.reason === 'self');
  assert.equal(store.getTombstone(slow), null);
  server.accountEnd.cancel(slow);
});

test('what a user began to send before the end does nothing after it', async () => {
  const { userId, token } = server.user('late');
  const path = '/_tarvesk/client/v1/profile';
  const headers = { authorization: `Bearer ${token}` };
  const late = request({ port: server.port, path, method: 'POST', headers });
  late.write('{"displayName":');
  assert.equal((await server.request('GET', 'account/delete-status', { token })).status, 200);
  server.accountEnd.close(userId, { reason: 'admin', state: 'deleted' });
  late.end('"Late"}');
  const [{ statusCode }] = await once(late, 'response');
  assert.deepEqual([statusCode, server.store.getProfile(userId)], [401, null]);
});

test('a deletion that a crash interrupted anywhere goes on to its end', async (t) => {
  const { store } = server;
  const [root, lost] = [server.user('root'), server.user('lost')];
  for (let n = 0; n < 500; n++)
    store.appendHistory(lost.userId, { envelope: { to: lost.userId, from: root.userId } });
  store._updateAccount(lost.userId, {
    deletion: { requestedAt: 1, at: server.clock.now + WEEK, remoteRooms: ['!abcd1234:far.test'] },
  });
  /** Runs on the same store, as the next process does after a crash. */
  const reborn = (changed: Partial<typeof server.services> = {}): AccountEnd =>
    createAccountEnd({ ...server.services, ...changed });

  const never = { ...server.services.rooms, clientRoomOp: () => new Promise<never>(() => {}) };
  t.mock.timers.enable({ apis: ['setTimeout'] });
  void reborn({ rooms: never }).deleteNow(lost.userId);
  t.mock.timers.reset();
  assert.equal(store.hasAccount(lost.userId), true);
  assert.equal(store.getToken(lost.token), null, 'he cannot take back what an administrator decided');

  server.storage.putRaw('saved', Buffer.from('x'), { own: chatNamed(lost.userId) });
  const storage = Object.assign(Object.create(server.storage), { removeOfChat: async () => 0 });
  await reborn({ isEnding: () => true, storage }).runAccountDeletions();
  assert.equal(store.getTombstone(lost.userId)?.reason, 'admin');
  assert.ok(store.halfErased().includes(lost.userId));
  assert.ok(historyOf(store, lost.userId).length > 0);
  await reborn().runAccountDeletions();
  assert.deepEqual([store.halfErased(), historyOf(store, lost.userId)], [[], []]);
  assert.equal(server.storage.has('saved'), false);
});

test('whom an administrator removes is out at once, and silent servers get a minute for all his rooms', async (t) => {
  const { store, services } = server;
  const busy = server.user('busy');
  const silent = Array.from({ length: 499 }, (_, n) => `!abcd${n}:silent.test`);
  const remoteRooms = [...silent, '!abcd1234:far.test'];
  const left: unknown[] = [];
  const rooms = {
    ...services.rooms,
    clientRoomOp: (op: string, _me: string, { roomId }: { roomId?: unknown }) => {
      if (String(roomId).endsWith('silent.test')) return new Promise<never>(() => {});
      left.push(op);
      return Promise.resolve({ status: 200, data: { ok: true } });
    },
  };
  store._updateAccount(busy.userId, {
    deletion: { requestedAt: 1, at: server.clock.now + WEEK, remoteRooms },
  });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const ending = createAccountEnd({ ...services, rooms }).deleteNow(busy.userId);
  assert.equal(store.getToken(busy.token), null);
  await until(() => left.length === 2, 'the room of another server, which is not held up');
  assert.deepEqual(left, ['get', 'leave']);
  t.mock.timers.tick(60_000);
  assert.equal((await ending).ok, true);
  assert.equal(store.getTombstone(busy.userId)?.reason, 'admin');
});

test('a group finds an owner who stays, however many end at once', async () => {
  const { store, accountEnd } = server;
  const ending = ['end1', 'end2', 'end3'].map((name) => server.user(name).userId);
  const stays = server.user('stays').userId;
  const groups = Array.from({ length: 5 }, () =>
    roomOf(ending[0] ?? '', { admins: ending.slice(1), members: [stays] }),
  );
  await Promise.all(ending.map((userId) => accountEnd.deleteNow(userId)));
  assert.deepEqual(
    groups.map((id) => store.getRoom(id)?.owner),
    groups.map(() => stays),
  );
});

test('an heir who is deleted while a group comes to him hands it on', async () => {
  const { store, accountEnd } = server;
  const stays = server.user('stays').userId;
  for (let turns = 0; turns < 12; turns++) {
    const [owner, heir] = ['owner', 'heir'].map((name) => server.user(`${name}${turns}`).userId);
    const group = roomOf(owner ?? '', { admins: [heir ?? ''], members: [stays] });
    const first = accountEnd.deleteNow(owner);
    for (let turn = 0; turn < turns; turn++) await Promise.resolve();
    await Promise.all([first, accountEnd.deleteNow(heir)]);
    assert.equal(store.getRoom(group)?.owner, stays, `after ${turns} turns`);
  }
});

test('whoever was deleted elsewhere, or here before, owns no group any more, and is nobody’s trustee', async () => {
  const { store, accountEnd, legacy } = server;
  const heir = server.user('successor').userId;
  const before = server.user('before').userId;
  accountEnd.close(before, { reason: 'admin', state: 'deleted' });
  const owners = ['gone:far.test', 'lives:far.test', before];
  const groups = owners.map((owner) => roomOf(owner, { members: [heir] }));
  const { userId: owner, token } = server.user('testator');
  const trustees = [
    { userId: heir, role: 'heir' },
    { userId: 'gone:far.test' },
    { userId: 'lives:far.test' },
  ];
  await post('legacy', token, { trustees });
  for (const { userId: from } of trustees)
    await legacy.receiveAnswer(from.split(':')[1] ?? '', { owner, from, action: 'accept' });
  await accountEnd.lookForEnded();
  assert.equal(store.getRoom(groups[0] ?? '')?.owner, 'gone:far.test', 'one answer may be forged');
  server.clock.now += 3 * 86_400_000;
  await accountEnd.lookForEnded();
  const rooms = groups.map((id) => store.getRoom(id));
  assert.deepEqual(
    rooms.map((room) => room?.owner),
    [heir, 'lives:far.test', heir],
  );
  assert.deepEqual(rooms[0]?.members, [heir]);
  // The trustee's server may have been off when he left. The owner has to name another one.
  const { body } = await server.request('GET', 'legacy', { token });
  assert.deepEqual(
    body.legacy.trustees.map(({ status }: { status: string }) => status),
    ['accepted', 'declined', 'accepted'],
  );
});

test('administrators cannot all leave in the same week', async () => {
  const [root, mate] = [server.user('root'), server.user('leaving')];
  server.clock.now += 86_400_000;
  server.store.setAdmin(mate.userId, true);
  const leave = ({ token }: { token: string }) =>
    outcome(post('account/delete', token, { password: PASSWORD }));
  assert.equal(await leave(mate), 200);
  assert.equal(await leave(root), '409 last-admin');
  server.accountEnd.close(mate.userId, { reason: 'self', state: 'deleted' });
});

test('an administrator removes users, but never the last administrator', async () => {
  const [root, mate, user] = [server.user('root'), server.user('mate'), server.user('victim')];
  server.clock.now += 86_400_000;
  server.store.setAdmin(mate.userId, true);
  const remove = (by: { token: string }, userId: unknown) =>
    outcome(post('admin/delete-user', by.token, { userId }));
  assert.equal(await remove(user, user.userId), 403);
  server.store.setAwayPlace(user.userId, '!abcd1234:far.test', 'in');
  remoteOps.length = 0;
  for (const [userId, expected] of [
    ['x:far.test', 400],
    [root.userId, 400],
    [`nobody:${DOMAIN}`, 404],
    [user.userId, 200],
    [user.userId, 200],
    [mate.userId, 200],
  ] as const) {
    assert.equal(await remove(root, userId), expected, userId);
  }
  assert.deepEqual(remoteOps, ['get', 'leave'], 'nobody has named the rooms on other servers');
  assert.equal(await outcome(post('account/delete', root.token, { password: PASSWORD })), '409 last-admin');
});
