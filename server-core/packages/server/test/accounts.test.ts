import assert from 'node:assert/strict';
import { scryptSync } from 'node:crypto';
import { test } from 'node:test';
import {
  hashPassword,
  hashPasswordAsync,
  newToken,
  parseUserId,
  tokHash,
  verifyPassword,
  verifyPasswordAsync,
} from '../src/accounts/index.ts';
import { createIntake, userPays } from '../src/accounts/intake.ts';

const FORM = /^userId должен быть вида user:domain \(например \S+:\S+\)$/;
const NAME = /^Недопустимое имя: разрешены a-z, 0-9, точка, дефис, подчёркивание$/;

test('a user id is read as name and domain', () => {
  assert.deepEqual(parseUserId('a_b.c-1:x.org'), { localpart: 'a_b.c-1', domain: 'x.org' });
  assert.equal(parseUserId(`${'a'.repeat(64)}:${'d'.repeat(253)}`).domain.length, 253);
});

test('every other id is refused with its own text', () => {
  for (const [userId, text] of [
    [null, FORM],
    ['alice', FORM],
    ['alice:', FORM],
    ['alice:x.org:y.org', FORM],
    ['alice:X.org', FORM],
    ['alice:x.org\n', FORM],
    [`a:${'d'.repeat(254)}`, FORM],
    [':x.org', NAME],
    ['Alice:x.org', NAME],
    [`${'a'.repeat(65)}:x.org`, NAME],
  ] as const) {
    assert.throws(() => parseUserId(userId), { message: text }, String(userId));
  }
});

test('a password verifies against its own records only, in both ways of computing', async () => {
  const password = 'пароль12';
  const records = [hashPassword(password), await hashPasswordAsync(password)] as const;
  assert.notEqual(records[0].hash, records[1].hash);
  for (const record of records) {
    const expected = scryptSync(password, Buffer.from(record.salt, 'hex'), 64, { N: 16384, r: 8, p: 1 });
    assert.equal(record.hash, expected.toString('hex'));
    assert.match(record.salt, /^[0-9a-f]{32}$/);
    assert.equal(verifyPassword(password, record), true);
    assert.equal(await verifyPasswordAsync(password, record), true);
    assert.equal(await verifyPasswordAsync('пароль13', record), false);
  }
});

test('short passwords are not hashed', async () => {
  const message = 'Пароль должен быть не короче 8 символов';
  assert.throws(() => hashPassword('1234567'), { message });
  for (const password of ['1234567', undefined, 12345678]) {
    await assert.rejects(hashPasswordAsync(password), { message });
  }
});

test('damaged records and credentials that are no text verify as false', async () => {
  const whole = hashPassword('12345678');
  for (const record of [null, {}, { ...whole, salt: '' }, { ...whole, hash: whole.hash.slice(2) }]) {
    assert.equal(verifyPassword('12345678', record), false);
    assert.equal(await verifyPasswordAsync('12345678', record), false);
  }
  assert.equal(await verifyPasswordAsync({ length: 8 }, whole), false);
});

test('a token is stored as its hash', () => {
  assert.match(newToken(), /^[0-9a-f]{64}$/);
  assert.notEqual(newToken(), newToken());
  assert.equal(tokHash('abc'), 'h:ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
});

test('on a full disk a long chat can be erased, but nobody has countless ids noted', () => {
  const { needful } = createIntake({ now: () => 0, disk: () => ({ free: 0, total: 1 }) });
  const ids = (count: number) => Array.from({ length: count }, (_, n) => `${n}`.padStart(32, '0'));
  const take = (value: unknown) => needful.take(userPays('ann:x.org'), value);
  const chat = { msgIds: ids(20_000), mediaIds: ids(5000) };
  take(chat);
  // The same for the peer, whose homeserver is off.
  take(chat);
  take({ msgId: 'another' });
  const short = Array.from({ length: 20_000 }, (_, n) => `${n}`);
  take(short);
  assert.throws(() => take(short), { code: 'not-stored' });
});
