/*
 * Sets up sessions from published prekeys and tries them by sending messages between the two
 * ratchets. The identities and bob's bundle are made once and shared by the tests, so no test may
 * change them; altered bundles and handshakes are copies.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { acceptSession, createIdentity, publishPreKeys, startSession } from '../src/index.ts';

const alice = await createIdentity('Alice', 'alice:example.org');
const bob = await createIdentity('Bob', 'bob:example.org');
const { publicBundle, privateState } = await publishPreKeys(bob, 3);

test('every initiator uses the first one-time prekey, and the responder accepts them all', async () => {
  for (let i = 0; i < 2; i++) {
    const { ratchet, handshake } = await startSession(alice, publicBundle);
    assert.equal(handshake.usedOtk, publicBundle.oneTimePreKeys?.[0]?.id);
    // Bob accepts twice with the same privateState and the same prekey id, so accepting must not
    // use the prekey up.
    const accepted = acceptSession(bob, privateState, handshake);
    assert.equal(accepted.decrypt(ratchet.encrypt('привет')), 'привет');
    assert.equal(ratchet.decrypt(accepted.encrypt('и тебе')), 'и тебе');
  }
});

test('a session starts without one-time prekeys', async () => {
  for (const oneTimePreKeys of [[], undefined]) {
    const { ratchet, handshake } = await startSession(alice, { ...publicBundle, oneTimePreKeys });
    assert.equal(handshake.usedOtk, null);
    assert.equal(acceptSession(bob, privateState, handshake).decrypt(ratchet.encrypt('hi')), 'hi');
  }
});

test('an unknown one-time prekey shows only at the first message, a malformed key at once', async () => {
  const { ratchet, handshake } = await startSession(alice, publicBundle);
  // acceptSession doesn't report the unknown id. It returns a session that can't open alice's
  // message, which is where the mismatch shows.
  const accepted = acceptSession(bob, privateState, { ...handshake, usedOtk: '00000000' });
  assert.throws(() => accepted.decrypt(ratchet.encrypt('hi')));
  assert.throws(() => acceptSession(bob, privateState, { ...handshake, ephemeralKey: 'abcd' }));
});

test('no session starts from a bundle with a forged prekey', async () => {
  await assert.rejects(startSession(alice, { ...publicBundle, signedPreKey: 'ab'.repeat(32) }), /MITM/);
});
