import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { accountRoutes } from '../../src/http/accounts/index.ts';
import { peopleRoutes } from '../../src/http/people/index.ts';
import { PASSWORD, startFixture } from '../http/fixture.ts';

const DAY = 86_400_000;
const KEY = 'a'.repeat(64);

let server: Awaited<ReturnType<typeof startFixture>>;
const closed: string[] = [];
before(async () => {
  server = await startFixture((services) => [...accountRoutes(services), ...peopleRoutes(services)], {
    replace: { live: { closeDeadLogins: (userId) => void closed.push(userId) } },
  });
});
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

test('only a device that has been there for a day changes the password', async () => {
  const owner = server.user('owner');
  await publish(owner.token, 'laptop');
  assert.equal(
    await change(owner.token, { deviceId: 'laptop', oldPassword: 'wrong-one' }),
    '401 wrong-password',
  );
  assert.equal(
    await change(owner.token, { deviceId: 'laptop', newPassword: 'short' }),
    '400 password-too-short',
  );
  assert.equal(await change(owner.token, { deviceId: 'phone' }), '403 device-unknown');
  const early = await post('change-password', owner.token, {
    oldPassword: PASSWORD,
    newPassword: 'password-2',
    deviceId: 'laptop',
  });
  assert.deepEqual([early.status, early.body.availableAt], [403, server.clock.now + DAY]);

  server.clock.now += DAY;
  const thief = server.user('owner');
  await publish(thief.token, 'laptop');
  assert.equal(
    await change(thief.token, { deviceId: 'laptop' }),
    '403 device-too-new',
    'a name taken over is not old',
  );
  assert.equal(await change(owner.token, { deviceId: 'laptop' }), 200);
  assert.equal(
    await change(owner.token, { deviceId: 'laptop' }),
    '401 wrong-password',
    'the old password is gone',
  );
});

test('revoking every device frees nobody from waiting', async () => {
  const owner = server.user('emptied');
  await publish(owner.token, 'laptop');
  server.clock.now += DAY;
  const thief = server.user('emptied');
  await post('devices/revoke', thief.token, { deviceId: 'laptop' });
  assert.equal(await change(thief.token, { deviceId: 'laptop' }), '403 device-unknown');
  await publish(thief.token, 'laptop');
  assert.equal(await change(thief.token, { deviceId: 'laptop' }), '403 device-too-new');
  assert.equal(await change(server.user('without-devices').token, {}), 200, 'an app of old');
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
