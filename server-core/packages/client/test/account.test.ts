import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DAY_MS } from '@tarvesk/basics';
import { TarveskClient } from '@tarvesk/client/inside';
import { derivePasswordKeys, isOlderKey, sealJSON } from '@tarvesk/crypto';
import { homeserver, userId } from './support/account-server.ts';

const PASSWORD = 'correct horse';

/** Makes two devices, each with keys of its own, and gives the one with the older keys first. */
async function twoDevices(server: { device(): Promise<TarveskClient> }) {
  const [one, other] = [await server.device(), await server.device()];
  const isOlder = isOlderKey(one.identity?.pgp.publicKey ?? '', other.identity?.pgp.publicKey ?? '');
  return isOlder ? ([one, other] as const) : ([other, one] as const);
}

test('a second device gets the identity of the first, and the password stays at home', async (t) => {
  const server = await homeserver(t);
  const first = await server.device();
  await first.register(PASSWORD);
  assert.equal(server.requests.at(-1)?.token, undefined);

  const second = await server.device();
  assert.notEqual(second.fingerprint, first.fingerprint);
  const reply = await second.login(PASSWORD);
  assert.equal(reply.keysRestored, true);
  assert.equal(second.fingerprint, first.fingerprint);
  assert.deepEqual(second.preKeys, first.preKeys);
  assert.equal(await second.needsAuthUpgrade(), false);

  await second.changePassword(PASSWORD, 'another horse');
  const third = await server.device();
  await assert.rejects(third.login(PASSWORD), { status: 401 });
  await third.login('another horse');
  assert.equal(third.fingerprint, first.fingerprint);
  assert.equal(server.saw('horse'), false);
});

test('a password opens the account also where the keyboard writes its accents as signs of their own', async (t) => {
  const [whole, parted] = ['mật khẩu một', 'mật khẩu một'.normalize('NFD')];
  const server = await homeserver(t);
  const login = async (password: string) => {
    const device = await server.device();
    assert.equal((await device.login(password)).keysRestored, true);
    return device;
  };
  const phone = await server.device();
  await phone.register(whole);
  const laptop = await login(parted);
  await laptop.enableSeedRecovery(parted);
  TarveskClient.openBackupBlob(parted, laptop.exportBackupBlob(whole));
  await laptop.changePassword(parted, `${parted} hai`);
  await login(`${whole} hai`);

  // Earlier versions sent the password as it was typed.
  const keys = await derivePasswordKeys(parted, userId);
  const { keyBackup } = phone.account.credentials(parted, keys);
  Object.assign(server.accounts.get(userId) ?? {}, { credential: keys.authKey, keyBackup });
  await login(parted);
  await assert.rejects(login('another'), { status: 401 });
});

test('an account of the old scheme moves to the new one at login, with its own keys', async (t) => {
  const server = await homeserver(t);
  const first = await server.device();
  first.account.hasAuthV2 = false;
  await first.register(PASSWORD);

  const second = await server.device();
  const reply = await second.login(PASSWORD);
  assert.deepEqual([reply.upgraded, reply.authV, second.authV], [true, 2, 2]);
  const third = await server.device();
  await third.login(PASSWORD);
  assert.equal(third.fingerprint, first.fingerprint);
});

test('a stored backup that does not open is reported and never replaced', async (t) => {
  const server = await homeserver(t);
  const first = await server.device();
  first.account.hasAuthV2 = false;
  await first.register(PASSWORD);
  const account = server.accounts.get(userId);
  assert.ok(account);
  account.keyBackup = first.account.credentials('a forgotten password').keyBackup;
  const stored = account.keyBackup;

  const second = await server.device();
  const reply = await second.login(PASSWORD);
  assert.equal(reply.keysRestored, false);
  for (const device of [second, TarveskClient.fromState(structuredClone(second.serializeState()))]) {
    for (const replaceCopy of [
      () => device.upgradeAuth(PASSWORD),
      () => device.changePassword(PASSWORD, 'another horse'),
      () => device.enableSeedRecovery(PASSWORD),
      async () => device.exportBackupBlob('file password'),
    ])
      await assert.rejects(replaceCopy, /восстановите ключи/);
  }
  assert.equal(account.keyBackup, stored);

  assert.equal((await first.login(PASSWORD)).keysRestored, true, 'it has them itself');
  await first.duties.do('requests');
  assert.equal((await (await server.device()).login(PASSWORD)).keysRestored, true, 'the copy is renewed');
});

test('where the homeserver hid the backup from a new device, all devices end with the older keys', async (t) => {
  const server = await homeserver(t);
  const [phone, laptop] = await twoDevices(server);
  await phone.register(PASSWORD);
  const root = phone.fingerprint;
  const account = server.accounts.get(userId);
  assert.ok(account);
  account.keyBackup = null;
  await laptop.login(PASSWORD);
  assert.notEqual(laptop.fingerprint, root);

  assert.equal((await phone.login(PASSWORD)).keysRestored, true);
  assert.equal(phone.fingerprint, root);
  await phone.duties.do('requests');
  assert.deepEqual(phone.unsent, []);

  const note = sealJSON(laptop.sync.key() ?? assert.fail(), { text: 'written under other keys' });
  const restarted = TarveskClient.fromState(structuredClone(laptop.serializeState()));
  await restarted.login(PASSWORD);
  assert.equal(restarted.fingerprint, root);
  for (const device of [phone, TarveskClient.fromState(structuredClone(restarted.serializeState()))])
    assert.equal(device.sync.open(note)?.text, 'written under other keys');
});

test('who is back after contacts have met new keys of his account takes these', async (t) => {
  const server = await homeserver(t);
  const [tablet, phone] = await twoDevices(server);
  await tablet.register(PASSWORD);
  const account = server.accounts.get(userId);
  assert.ok(account);
  account.keyBackup = null;
  await phone.login(PASSWORD);
  const own = tablet.account.exportSecret();
  const state = structuredClone(tablet.serializeState());
  const [again, withFile] = await twoDevices(server);
  for (const device of [tablet, again, withFile]) {
    device.nowMs = () => Date.now() + 2 * DAY_MS;
    await (device === withFile ? device.loginWithSecret(PASSWORD, own) : device.login(PASSWORD));
    if (device !== withFile) device.adoptSessionsFrom(structuredClone(state));
    assert.equal(device.fingerprint, phone.fingerprint);
    assert.deepEqual(device.formerKeys.at(-1), own);
    assert.deepEqual(device.unsent, []);
  }
});

for (const [name, isDamaged] of [
  ['shows the keys of a newer device', false],
  ['has spoilt the backup', true],
] as const)
  test(`a new login on the same machine brings the account’s keys where the homeserver ${name}`, async (t) => {
    const server = await homeserver(t);
    const [phone, other] = await twoDevices(server);
    await phone.register(PASSWORD);
    const account = server.accounts.get(userId);
    assert.ok(account);
    account.keyBackup = isDamaged ? 'v2:damaged' : null;
    if (!isDamaged) await other.login(PASSWORD);

    const again = await server.device();
    assert.equal((await again.login(PASSWORD)).keysRestored, !isDamaged);
    assert.equal(again.adoptSessionsFrom(structuredClone(phone.serializeState())), true);
    assert.equal(again.fingerprint, phone.fingerprint);
    await again.duties.do('requests');
    const next = await server.device();
    await next.login(PASSWORD);
    assert.equal(next.fingerprint, phone.fingerprint);

    if (isDamaged) return;
    next.adoptSessionsFrom(structuredClone(other.serializeState()));
    assert.equal(next.fingerprint, phone.fingerprint);
    assert.deepEqual(next.formerKeys, [other.account.exportSecret()]);
  });

test('a homeserver that claims the old scheme cannot hide that it got the password', async (t) => {
  const server = await homeserver(t, { authV2: false });
  const client = await server.device();
  server.faults.set('register', [{ token: '1', authV: 2 }]);
  assert.equal((await client.register(PASSWORD)).authV, 1);

  client.account.hasAuthV2 = true;
  server.faults.set('login', [{ token: '2', authV: 1 }]);
  assert.equal((await client.login(PASSWORD)).authV, 2);
  assert.equal(client.authV, 2, 'what accepted the derived key never needs the password');
});

for (const [name, fault] of [
  ['a failed request', 502],
  ['an empty answer', {}],
] as const) {
  test(`${name} for the configuration does not make the password travel`, async (t) => {
    const server = await homeserver(t);
    const client = await server.device();
    server.faults.set('config', [fault]);
    await assert.rejects(client.register(PASSWORD));
    await client.register(PASSWORD);
    assert.equal(server.saw(PASSWORD), false);
  });
}

test('who forbids it never shows a homeserver the password, whatever scheme it claims', async (t) => {
  const server = await homeserver(t);
  const first = await server.device();
  await first.register(PASSWORD, { neverSendPassword: true });
  const secret = first.account.exportSecret();
  const phrase = await first.enableSeedRecovery(PASSWORD);

  for (const lie of ['config', 'login'] as const) {
    const device = await server.device();
    if (lie === 'config') device.account.hasAuthV2 = false;
    else await device.account.offersAuthV2();
    const forbidden = { code: 'password-would-travel' };
    const options = { neverSendPassword: true };
    const attempts = [
      () => device.login(PASSWORD, options),
      () => device.loginWithSecret(PASSWORD, secret, options),
      ...(lie === 'config'
        ? [
            () => device.register(PASSWORD, options),
            () => device.recoverBySeed(phrase, 'another horse', options),
          ]
        : []),
    ];
    for (const attempt of attempts) {
      const account = server.accounts.get(userId);
      if (account) account.authV = 1;
      await assert.rejects(attempt, forbidden);
    }
  }
  assert.equal(server.saw('horse'), false);
});
