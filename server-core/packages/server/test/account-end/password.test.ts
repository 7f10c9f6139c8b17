import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { tokHash } from '../../src/accounts/index.ts';
import { accountEndRoutes } from '../../src/http/account-end/index.ts';
import { accountRoutes } from '../../src/http/accounts/index.ts';
import { peopleRoutes } from '../../src/http/people/index.ts';
import { roomRoutes } from '../../src/http/rooms/index.ts';
import { noteTime } from '../../src/store/index.ts';
import { PASSWORD, startFixture } from '../http/fixture.ts';

const DAY = 86_400_000;
const KEY = 'a'.repeat(64);

const closed: string[] = [];
const server = await startFixture(
  (services) =>
    [accountRoutes, accountEndRoutes, peopleRoutes, roomRoutes].flatMap((routes) => routes(services)),
  {
    replace: { live: { closeDeadLogins: (userId) => void closed.push(userId) } },
  },
);
after(() => server.close());

const post = (path: string, token: string, body: object) => server.request('POST', path, { token, body });
const change = async (token: string, body: object) => {
  const reply = await post('change-password', token, {
    oldPassword: PASSWORD,
    newPassword: 'password-2',
    ...body,
  });
  return reply.body.code ? `${reply.status} ${reply.body.code}` : reply.status;
};
const publish = (token: string, deviceId: string) =>
  post('devices/publish', token, { deviceId, bundle: { ik: 1 } });

test('a login does nothing that takes the account or a group from its owner before it is a day old', async () => {
  const owner = server.user('owner');
  await publish(owner.token, 'laptop');
  await post('tovel-key', owner.token, { tovelPub: KEY });
  const eve = server.user('eve');
  const { id: roomId } = (await post('rooms/create', owner.token, { type: 'group' })).body;
  await post('rooms/invite', owner.token, { roomId, userId: eve.userId });
  await post('rooms/join', eve.token, { roomId });
  server.clock.now += DAY;
  const thief = server.user('owner');
  await post('devices/revoke', thief.token, { deviceId: 'phone' });
  await publish(thief.token, 'laptop');
  const trustees = [{ userId: eve.userId, role: 'heir' }, { userId: server.user('eva').userId }];
  const attempts = [
    ['change-password', { oldPassword: PASSWORD, newPassword: 'password-2', deviceId: 'laptop' }],
    ['key-backup', { keyBackup: 'spoiled', password: PASSWORD }],
    ['tovel-key', { tovelPub: 'b'.repeat(64), password: PASSWORD }],
    ['account/delete', { password: PASSWORD }],
    ['rooms/transfer', { roomId, newOwner: eve.userId }],
    ['legacy/sealed', { clear: true }],
    ['legacy', { trustees }],
  ] as const;
  for (const [path, body] of attempts) {
    const { status, body: refusal } = await post(path, thief.token, body);
    const expected = [403, 'device-too-new', server.clock.now + DAY];
    assert.deepEqual([status, refusal.code, refusal.availableAt], expected, path);
  }
  for (const [path, body] of attempts.toReversed())
    assert.equal((await post(path, owner.token, body)).status, 200, path);
  const stored = { keyBackup: 'spoiled', password: 'password-2' };
  assert.equal((await post('key-backup', thief.token, stored)).status, 200, 'the answer was lost');
  const told = server.store.drainQueues(owner.userId).account.map(({ event }) => event);
  assert.deepEqual(told.slice(-3), ['trustees-changed', 'deleting', 'password-changed']);
});

test('a new login that ends while its password is checked does not pass for an old one', async (t) => {
  const owner = server.user('hurried');
  await post('tovel-key', owner.token, { tovelPub: KEY });
  server.clock.now += 30 * DAY;
  const before = server.store.getAccount(owner.userId);
  const { getAccount } = server.store;
  for (const [path, body] of [
    ['key-backup', { keyBackup: 'spoiled', publicBundle: { pgpPublicKey: 'a thief’s' } }],
    ['tovel-key', { tovelPub: 'b'.repeat(64) }],
  ] as const) {
    const thief = server.user('hurried');
    const reading = t.mock.method(server.store, 'getAccount', (userId: string) => {
      server.store.revokeTokens(owner.userId, owner.token);
      return getAccount(userId);
    });
    assert.equal((await post(path, thief.token, { ...body, password: PASSWORD })).status, 401, path);
    reading.mock.restore();
  }
  assert.deepEqual(server.store.getAccount(owner.userId), before);
});

test('whoever signs in again just as he is thrown out begins his day anew, and is told of', async (t) => {
  const owner = server.user('followed');
  server.clock.now += 30 * DAY;
  const thief = server.user('followed');
  await publish(thief.token, 'x');
  server.clock.now += DAY / 2;
  const { getAccount } = server.store;
  t.mock.method(server.store, 'getAccount', (userId: string) => {
    server.store.throwOut(userId, owner.token, { keepAge: false });
    return getAccount(userId);
  });
  const again = { userId: owner.userId, password: PASSWORD, formerToken: thief.token };
  const { token } = (await post('login', '', again)).body;
  assert.equal(server.store.getToken(token)?.createdAt, server.clock.now);
  assert.equal(server.store.drainQueues(owner.userId).account.at(-1)?.event, 'signed-in');
});

test('what nobody can be warned of on a full disk does not happen', async (t) => {
  const { userId, token } = server.user('unlucky');
  const account = server.store.getAccount(userId);
  t.mock.method(server.store, 'pushWarning', () => {
    throw new Error('database or disk is full');
  });
  for (const [path, body] of [
    ['change-password', { oldPassword: PASSWORD, newPassword: 'password-2', revokeOthers: true }],
    ['seed-backup', { seedBackup: 'sealed', seedAuth: 'phrase-auth', password: PASSWORD }],
    ['account/delete', { password: PASSWORD }],
    ['devices/publish', { deviceId: 'phone', bundle: { ik: 1 } }],
  ] as const)
    assert.equal((await post(path, token, body)).status, 500, path);
  assert.deepEqual([server.store.getAccount(userId), server.store.deviceIdsOf(userId)], [account, []]);
});

test('of two new logins the one that was thrown out waits longer, and both its logins are told', async () => {
  const { userId } = server.user('moving');
  server.clock.now += 30 * DAY;
  const thief = server.user('moving');
  await publish(thief.token, 'x');
  server.clock.now += DAY / 2;
  const owner = server.user('moving');
  await post('devices/end-others', owner.token, {});
  assert.equal(server.store.getToken(thief.token), null);
  const again = { userId, password: PASSWORD, formerToken: thief.token };
  const { token } = (await post('login', '', again)).body;
  server.clock.now += DAY / 2;
  assert.equal(await change(token, {}), '403 device-too-new');
  const told = (login: string) =>
    server.store.drainQueues(userId, null, { login: tokHash(login) }).account.map(({ event }) => event);
  assert.deepEqual(told(owner.token), ['device-added', 'signed-in']);
  assert.deepEqual(told(token), [], 'its own, also from before it was thrown out');
});

test('whoever has copied the login of a device does not keep it out, and is out himself', async () => {
  const copy = server.user('copied');
  server.clock.now += 30 * DAY;
  const formerToken = (await post('devices/new-token', copy.token, { oldPassword: PASSWORD })).body.token;
  await post('devices/end-others', copy.token, {});
  server.clock.now += 1000;
  const again = { userId: copy.userId, password: PASSWORD, formerToken };
  const { token } = (await post('login', '', again)).body;
  assert.equal((await post('devices/end-others', copy.token, {})).body.stayed, true);
  assert.equal((await post('devices/end-others', token, {})).body.stayed, undefined);
  assert.deepEqual(
    [server.store.getToken(copy.token), server.store.getToken(token)?.userId],
    [null, copy.userId],
  );
});

test('a login has no more than two tokens', async () => {
  const { token: first } = server.user('guessed');
  const renew = async (token: string) =>
    (await post('devices/new-token', token, { oldPassword: PASSWORD })).body.token;
  const second = await renew(first);
  const third = await renew(second);
  assert.deepEqual(
    [first, second, third].map((token) => server.store.getToken(token) !== null),
    [false, true, true],
  );
});

test('only the first device hears of the phrase that a server has lost, also when the answer to its sign-up was lost', async () => {
  const userId = `anew:${server.cfg.domain}`;
  await post('register', '', { userId, password: PASSWORD, formerToken: 'of the server before' });
  for (const expected of [['phrase-refused'], []]) {
    const { token } = (await post('login', '', { userId, password: PASSWORD })).body;
    const told = server.store.drainQueues(userId, null, { login: tokHash(token) }).account;
    assert.deepEqual(
      told.map(({ event }) => event),
      expected,
    );
    await publish(token, 'phone');
  }
});

test('nobody waits in a new account, nor for a clock that was wrong', async () => {
  const { userId, token } = server.user('newcomer');
  assert.equal(await change(token, { oldPassword: 'wrong-one' }), '401 wrong-password');
  assert.equal(await change(token, { newPassword: 'short' }), '400 password-too-short');
  assert.equal(await change(token, {}), 200);
  server.clock.now += 365 * DAY;
  const early = server.user('newcomer');
  await post('login', '', { userId, password: 'password-2', formerToken: token });
  server.clock.now -= 360 * DAY;
  assert.equal(await change(early.token, { oldPassword: 'password-2' }), 200);
  const { status } = await post('devices/end-others', server.user('newcomer').token, {});
  assert.equal(status, 200, 'a lost phone that has signed in again then');
});

test('the phrase of the first day outlives the phone on which it was made', async () => {
  const phone = server.user('prudent');
  await post('seed-backup', phone.token, {
    seedBackup: 'sealed',
    seedAuth: 'phrase-auth',
    password: PASSWORD,
  });
  const laptop = server.user('prudent');
  server.clock.now += 2 * DAY;
  const asked = { oldPassword: PASSWORD, newPassword: 'password-2', revokeOthers: true };
  assert.deepEqual((await post('change-password', laptop.token, asked)).body, { ok: true });
  assert.ok(server.store.getSeedCred(phone.userId));
});

test('a change moves the account to the newer scheme, and ends the other logins when asked', async () => {
  const [here, other] = [server.user('mover'), server.user('mover')];
  for (const device of ['here', 'other']) {
    server.pushWake.registerPush(here.userId, device, `https://push.test/${device}`);
  }
  await publish(here.token, 'here');
  server.clock.now += DAY;
  const moved = await change(here.token, {
    deviceId: 'here',
    newAuthKey: KEY,
    keyBackup: 'v2:new',
    revokeOthers: true,
  });
  assert.equal(moved, 200);
  assert.equal(server.store.getKeyBackup(here.userId), 'v2:new');
  assert.equal(server.store.getToken(other.token), null);
  assert.ok(server.store.getToken(here.token) && closed.includes(here.userId));
  const endpoints = server.store._meta(`wake:${here.userId}`) ?? '';
  assert.deepEqual([endpoints.includes('/here'), endpoints.includes('/other')], [true, false]);
  assert.equal(await change(here.token, { deviceId: 'here' }), '426 upgrade-required');
  assert.equal(await change(here.token, { deviceId: 'here', oldAuthKey: KEY }), '426 upgrade-required');
});

test('the day of a new login, and of its phrase, stands still while the server is off', async () => {
  const { store, clock } = server;
  const { userId, token } = server.user('away');
  clock.now += 30 * DAY;
  noteTime(store, clock.now);
  const thief = server.user('away');
  const phrase = { seedBackup: 'sealed', seedAuth: 'phrase-auth', password: PASSWORD };
  await post('seed-backup', thief.token, phrase);
  const codes = async () => {
    // One after the other: the last one changes the password.
    const attempts = [
      await post('account/delete', token, { password: PASSWORD }),
      await post('account/delete', thief.token, { password: PASSWORD }),
      await post('recover-seed', '', { userId, ...phrase, newPassword: 'password-2' }),
    ];
    return attempts.map(({ body }) => body.code);
  };
  clock.now += 3 * DAY;
  assert.deepEqual(await codes(), [undefined, 'device-too-new', 'phrase-too-new']);
  noteTime(store, clock.now);
  assert.deepEqual(await codes(), [undefined, 'device-too-new', 'phrase-too-new']);
  clock.now += DAY;
  assert.deepEqual(await codes(), [undefined, undefined, undefined]);
});
