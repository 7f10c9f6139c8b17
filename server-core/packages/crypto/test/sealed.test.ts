/*
 * Checks three ways of locking: JSON under a shared key, a box from one key pair to another, and a
 * group password. Each test first proves the honest case, then changes one thing at a time, so
 * that a refusal can be laid to that change alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newDhPair } from '../src/identity/dh-pair.ts';
import {
  bytesToHex,
  ekOpen,
  ekSeal,
  groupLockCheck,
  groupLockRecord,
  openJSON,
  randomBytes,
  sealJSON,
} from '../src/index.ts';

test('sealed JSON opens under its own key only, and is new each time', () => {
  const [key, value] = [randomBytes(32), { текст: ['ё', 1.5, null], n: { a: true } }];
  const sealed = sealJSON(key, value);
  // 24 hex digits, which are 12 bytes, then a dot without which the text is refused below.
  assert.match(sealed, /^[0-9a-f]{24}\.[0-9a-f]+$/);
  assert.deepEqual(openJSON(key, sealed), value);
  assert.notEqual(sealJSON(key, value), sealed);
  assert.throws(() => openJSON(randomBytes(32), sealed));
  assert.throws(() => openJSON(key, sealed.replace('.', '')));
});

test('a sealed box opens for its recipient, and only as the sender that made it', () => {
  const [sender, recipient, third] = [newDhPair(), newDhPair(), newDhPair()];
  const seal = () => ekSeal(sender.priv, sender.pub, bytesToHex(recipient.pub), { k: 'ключ' });
  const [box, again] = [seal(), seal()];
  const from = bytesToHex(sender.pub);
  assert.deepEqual(ekOpen(recipient.priv, recipient.pub, from, box), { k: 'ключ' });
  // Sealing the same value for the same recipient again repeats none of the three fields.
  for (const field of ['eph', 'nonce', 'ct'] as const) assert.notEqual(box[field], again[field]);

  assert.throws(() => ekOpen(recipient.priv, recipient.pub, bytesToHex(third.pub), box));
  assert.throws(() => ekOpen(third.priv, third.pub, from, box));
  assert.throws(() => ekOpen(recipient.priv, recipient.pub, from, { ...box, ct: box.ct.slice(0, -2) }));
});

test('a group opens with its password on any device', () => {
  const record = groupLockRecord('пароль');
  assert.equal(groupLockCheck('пароль', JSON.parse(JSON.stringify(record))), true);
  assert.equal(groupLockCheck('Пароль', record), false);
  assert.equal(groupLockCheck('пароль', { ...record, hash: record.hash.slice(1) }), false);
  // An absent or incomplete record counts as a wrong password: the answer is false, not an
  // exception.
  for (const missing of [null, undefined, {}, { hash: record.hash }]) {
    assert.equal(groupLockCheck('пароль', missing), false);
  }
});
