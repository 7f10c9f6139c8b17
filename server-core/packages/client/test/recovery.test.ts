import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { homeserver, userId } from './support/account-server.ts';

const PASSWORD = 'correct horse';

test('the phrase brings back an account whose password and devices are lost', async (t) => {
  const server = await homeserver(t);
  const lost = await server.device();
  await lost.register(PASSWORD);
  await assert.rejects(lost.enableSeedRecovery('a mistyped one'), { status: 401 });
  const phrase = await lost.enableSeedRecovery(PASSWORD);

  const found = await server.device();
  await assert.rejects(found.recoverBySeed('ba ba ba', 'new password'), /Неверная фраза восстановления/);
  await assert.rejects(found.recoverBySeed(phrase, ''), { code: 'password-too-short' });
  const typed = ` ${phrase.toUpperCase().replaceAll(' ', '  ')}`;
  const reply = await found.recoverBySeed(typed, 'new password');
  assert.equal(reply.backupStored, true);
  assert.equal(found.fingerprint, lost.fingerprint);

  const next = await server.device();
  await next.login('new password');
  assert.equal(next.fingerprint, lost.fingerprint);
  for (const secret of ['mistyped', PASSWORD, 'new password', phrase])
    assert.equal(server.saw(secret), false);
});

test('recovery on a homeserver of the old scheme also renews the backup', async (t) => {
  const server = await homeserver(t, { authV2: false });
  const lost = await server.device();
  await lost.register(PASSWORD);
  const phrase = await lost.enableSeedRecovery(PASSWORD);
  await (await server.device()).recoverBySeed(phrase, 'new password');
  const next = await server.device();
  assert.equal((await next.login('new password')).keysRestored, true);
  assert.equal(next.fingerprint, lost.fingerprint);
});

test('a backup file restores the identity, for all devices, where the homeserver holds none or one that does not open', async (t) => {
  const server = await homeserver(t);
  const first = await server.device();
  await assert.rejects(first.register(''), { code: 'password-too-short' });
  await first.register(PASSWORD);
  assert.throws(() => first.exportBackupBlob(''), { code: 'password-too-short' });
  const file = first.exportBackupBlob('file password');
  const account = server.accounts.get(userId);
  assert.ok(account);

  assert.throws(() => TarveskClient.openBackupBlob('wrong', file), { code: 'wrong-password' });
  assert.throws(() => TarveskClient.openBackupBlob('x', { userId }), /Некорректный файл копии аккаунта/);
  const secret = TarveskClient.openBackupBlob('file password', file);
  assert.equal(secret.fingerprint, file.fingerprint);
  for (const keyBackup of [null, 'v2:damaged']) {
    account.keyBackup = keyBackup;
    const found = await server.device();
    await found.loginWithSecret(PASSWORD, secret);
    await found.duties.do('requests');
    const next = await server.device();
    assert.equal((await next.login(PASSWORD)).keysRestored, true);
    assert.equal(next.fingerprint, first.fingerprint);
  }
});

test('a key backup that the homeserver did not take after a recovery is stored later, also when the app ended meanwhile', async (t) => {
  const server = await homeserver(t);
  const lost = await server.device();
  await lost.register(PASSWORD);
  const phrase = await lost.enableSeedRecovery(PASSWORD);
  const found = await server.device();
  const { promise: ended, resolve } = Promise.withResolvers<string>();
  const post = found._post;
  found._post = (path, ...more) => {
    if (path.endsWith('key-backup')) resolve(JSON.stringify(found.serializeState()));
    return post(path, ...more);
  };
  server.faults.set('key-backup', [502]);
  assert.equal((await found.recoverBySeed(phrase, 'new password')).backupStored, false);

  const restarted = TarveskClient.fromState(JSON.parse(await ended));
  await restarted.duties.do('requests');
  const next = await server.device();
  assert.equal((await next.login('new password')).keysRestored, true);
  assert.equal(next.fingerprint, lost.fingerprint);
});
