import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  bumpHigh,
  effectiveKeys,
  keysNewer,
  rollbackOk,
  signDoc,
  verifyKeysManifest,
} from '@tarvesk/client/update-trust';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';

const { privateKey, publicKey } = ed25519Pair();
const ROOTS = ['not a key', bytesToHex(publicKey)];
const NOW = 2_000_000_000;
const [A, B, C] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];

const keysDoc = (keys: unknown, at: unknown = NOW) =>
  signDoc({ kind: 'keys', v: 1, at, keys }, bytesToHex(privateKey));

test('a keys manifest says which keys are in force', () => {
  const doc = keysDoc([
    { pub: A.toUpperCase(), revoked: true, exp: 1 },
    { pub: B, exp: NOW },
    { pub: C, exp: NOW - 1 },
    { pub: 'short' },
    null,
  ]);
  const info = verifyKeysManifest(doc, ROOTS, NOW);
  assert.deepEqual(info, { ok: true, at: NOW, active: [B], revoked: [A] });
  assert.deepEqual(effectiveKeys([A, C.toUpperCase()], info), [C, B]);
  assert.deepEqual(effectiveKeys(A, { ok: false }), [A]);
  const onlyRevoked = verifyKeysManifest(keysDoc([{ pub: A, revoked: true }, { pub: A }]), ROOTS, NOW);
  assert.deepEqual(effectiveKeys(A, onlyRevoked), [A]);
});

test('foreign, changed and future keys manifests don’t count, and older ones replace none', () => {
  for (const [name, doc] of [
    ['another kind', signDoc({ kind: 'release', at: NOW, keys: [] }, bytesToHex(privateKey))],
    ['changed', { ...keysDoc([]), keys: [{ pub: A }] }],
    ['no time', keysDoc([], 'now')],
    ['too far ahead', keysDoc([], NOW + 86_401)],
    ['nothing', null],
  ] as const)
    assert.deepEqual(verifyKeysManifest(doc, ROOTS, NOW), { ok: false }, name);
  const at = (time: number) => verifyKeysManifest(keysDoc([], time), ROOTS, NOW);
  assert.equal(at(NOW + 86_400).ok, true);
  assert.equal(keysNewer(at(NOW), null), true);
  assert.equal(keysNewer(at(NOW), at(NOW)), false);
  assert.equal(keysNewer(at(NOW + 1), at(NOW)), true);
  assert.equal(keysNewer({ ok: false }, at(NOW)), false);
});

test('no mirror brings back an older release', () => {
  assert.equal(rollbackOk('2.1.49', null), true);
  assert.equal(rollbackOk('2.1.49', '2.1.50'), false);
  assert.equal(rollbackOk('2.1.50', '2.1.50'), true);
  assert.equal(bumpHigh('2.1.50.0', '2.1.50'), '2.1.50');
  assert.equal(bumpHigh('2.1.138', '2.1.99'), '2.1.138');
});
