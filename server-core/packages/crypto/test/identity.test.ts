/*
 * Exercises the account's OpenPGP key and the device keys that are signed with it. Two identities
 * are generated once at load and only read by the tests: alice owns the data, mallory is the wrong
 * signer. The tests go from fingerprints and key age to published bundles, and then to signatures
 * and encrypted texts. They also fix how a failure shows: some checks answer false, others reject,
 * and a caller has to handle both.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createDeviceIdentity,
  createIdentity,
  fingerprintOf,
  hasSignedIdentity,
  hexToBytes,
  isOlderKey,
  pgpDecrypt,
  pgpEncrypt,
  pgpSign,
  pgpVerify,
  publishPreKeys,
  utf8,
  verifyPreKeyBundle,
} from '../src/index.ts';

const alice = await createIdentity('Алиса', 'alice:example.org');
const mallory = await createIdentity('Mallory', 'mallory:example.org');

test('the fingerprint covers the exact text of the public key', () => {
  const key = alice.pgp.publicKey;
  assert.match(alice.fingerprint, /^[0-9a-f]{32}$/);
  assert.equal(fingerprintOf(key), alice.fingerprint);
  // The armored text ends in white space, and even that counts: a key that was trimmed on its way
  // has another fingerprint.
  assert.notEqual(fingerprintOf(key.trimEnd()), alice.fingerprint);
  // Computed with another program.
  assert.equal(fingerprintOf('abc'), 'ba7816bf8f01cfea414140de5dae2223');
});

test('of two keys the older one is known without the library', async () => {
  const { generateKey } = await import('openpgp');
  // The date becomes the creation time inside the key, which is what the comparison has to find.
  const made = (type: 'rsa' | 'ecc', date: string) =>
    generateKey({ type, userIDs: [{ name: 'a' }], date: new Date(date) });
  // Two kinds of key, so that the creation time is found in both. The key of alice was made when
  // the tests started and is therefore the youngest.
  const [rsa, ecc] = [await made('rsa', '2020-01-01'), await made('ecc', '2021-01-01')];
  const oldestFirst = [rsa.publicKey, ecc.publicKey, alice.pgp.publicKey, 'damaged'];
  // Sorting starts from the reversed list, so a comparison that always gave the same answer would
  // not pass. A text that is no key counts as younger than every real one.
  assert.deepEqual(
    oldestFirst.toReversed().toSorted((a, b) => (isOlderKey(a, b) ? -1 : 1)),
    oldestFirst,
  );
});

test('a device publishes signed keys of its own under the key of the account', async () => {
  const device = createDeviceIdentity(alice);
  // The device shares the very same key object with the account, while its identity key is new.
  assert.equal(device.pgp, alice.pgp);
  assert.equal('fingerprint' in device, false);
  assert.notDeepEqual(device.identityKey, alice.identityKey);

  const { publicBundle, privateState } = await publishPreKeys(device, 20);
  assert.equal(await verifyPreKeyBundle(publicBundle), true);
  assert.equal(await hasSignedIdentity(publicBundle), true);
  assert.equal(fingerprintOf(publicBundle.pgpPublicKey), alice.fingerprint);
  assert.equal(publicBundle.oneTimePreKeys?.length, 20);
  // The public and the private list must match in ids, keys and order, because a peer names a
  // one-time prekey by its id alone.
  assert.deepEqual(
    publicBundle.oneTimePreKeys?.map(({ id, pub }) => ({ id, pub: hexToBytes(pub) })),
    privateState.oneTimePreKeys.map(({ id, pub }) => ({ id, pub })),
  );
});

test('keys put into a bundle by somebody else are refused', async () => {
  const { publicBundle } = await publishPreKeys(alice, 0);
  // As long as a real key, 32 bytes in hex, so the refusal comes from the signature and not from
  // the length.
  const other = 'ab'.repeat(32);
  await assert.rejects(verifyPreKeyBundle({ ...publicBundle, signedPreKey: other }), {
    message: 'Подпись prekey от alice:example.org НЕ прошла проверку — возможна атака MITM',
  });
  await assert.rejects(verifyPreKeyBundle({ ...publicBundle, identityKey: other }), {
    message: 'Подпись identity-ключа от alice:example.org НЕ прошла проверку — возможна атака MITM',
  });
});

test('an identity key without a good signature passes as old, but never as signed', async () => {
  // Takes the signature out of the bundle but keeps it for the check below, where it is put beside
  // a key that it was not made for.
  const { identityKeySignature, ...unsigned } = (await publishPreKeys(alice, 0)).publicBundle;
  const replaced = { ...unsigned, identityKey: 'ab'.repeat(32) };
  // verifyPreKeyBundle lets a bundle without an identity signature through. Code that needs a
  // signed identity key must also ask hasSignedIdentity, which answers false here.
  assert.equal(await verifyPreKeyBundle(replaced), true);
  assert.equal(await hasSignedIdentity(replaced), false);
  assert.equal(await hasSignedIdentity({ ...replaced, identityKeySignature }), false);
  // A text that is no signature at all gives false from hasSignedIdentity, not an error.
  assert.equal(await hasSignedIdentity({ ...unsigned, identityKeySignature: 'no signature' }), false);
});

test('a signature holds for its data and its signer only', async () => {
  const signature = await pgpSign(alice.pgp.privateKey, utf8('data'));
  assert.equal(await pgpVerify(alice.pgp.publicKey, utf8('data'), signature), true);
  assert.equal(await pgpVerify(alice.pgp.publicKey, utf8('dota'), signature), false);
  assert.equal(await pgpVerify(mallory.pgp.publicKey, utf8('data'), signature), false);
  // Unlike a wrong signature, which gives false, a text that cannot be read as one rejects.
  await assert.rejects(pgpVerify(alice.pgp.publicKey, utf8('data'), 'no signature'));
});

test('keys and signatures of a clock that runs ahead are good', async (t) => {
  // Only Date is replaced, and runs one hour (3,600,000 ms) ahead while the key and the signature
  // are made.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 3_600_000 });
  const ahead = await createIdentity('Bob', 'bob:example.org');
  const signature = await pgpSign(ahead.pgp.privateKey, utf8('data'));
  // Back to the real time, so the key and its signature now lie an hour in the future. By default
  // OpenPGP.js does not accept such dates.
  t.mock.timers.reset();

  assert.equal(await pgpVerify(ahead.pgp.publicKey, utf8('data'), signature), true);
  assert.equal(
    await pgpDecrypt(ahead.pgp.privateKey, await pgpEncrypt(ahead.pgp.publicKey, 'привет')),
    'привет',
  );
  // Now the key is younger than the signature: it claims to have been made an hour after this
  // signing.
  const signedAfterSetBack = await pgpSign(ahead.pgp.privateKey, utf8('more'));
  assert.equal(await pgpVerify(ahead.pgp.publicKey, utf8('more'), signedAfterSetBack), true);
});

test('a text that unpacks to more than anybody needs is refused', async () => {
  const { createMessage, encrypt, enums, readKey } = await import('openpgp');
  // Repeated letters compress to very little, so the encrypted text stays small and only unpacking
  // shows the true size.
  const packed = async (bytes: number) =>
    encrypt({
      message: await createMessage({ text: 'a'.repeat(bytes) }),
      encryptionKeys: await readKey({ armoredKey: alice.pgp.publicKey }),
      config: { preferredCompressionAlgorithm: enums.compression.zlib },
    });
  assert.equal((await pgpDecrypt(alice.pgp.privateKey, await packed(1_000_000))).length, 1_000_000);
  // One million characters pass above, ten million do not; the limit lies somewhere between and
  // holds while unpacking.
  await assert.rejects(pgpDecrypt(alice.pgp.privateKey, await packed(10_000_000)), /size exceeded/);
});

test('a key or signature text with further signatures is read, one that could take minutes to check is not', async () => {
  const { armor, enums, generateKey, PacketList, readKey, readSignature } = await import('openpgp');
  // Builds an armored text from loose packets, so that a test can repeat or mix them in ways the
  // library would not produce itself.
  const armored = (type: number, packets: readonly unknown[]) => {
    const list = new PacketList();
    list.push(...(packets as typeof list));
    return armor(type, list.write());
  };
  const signatureOf = async ({ pgp }: typeof alice) => {
    const armoredSignature = await pgpSign(pgp.privateKey, utf8('data'));
    return { armoredSignature, packets: (await readSignature({ armoredSignature })).packets };
  };
  const [{ armoredSignature: signature, packets }, other] = [
    await signatureOf(alice),
    await signatureOf(mallory),
  ];
  const verify = (publicKey: string, by: string) => pgpVerify(publicKey, utf8('data'), by);

  // The packets of a key in their order: the key, the user id, the signature over both, then the
  // subkey with its own.
  const [key, userId, signed, ...subkey] = (
    await readKey({ armoredKey: alice.pgp.publicKey })
  ).toPacketList();
  const signedTwice = armored(enums.armor.publicKey, [key, userId, signed, signed, ...subkey]);
  assert.equal(await verify(signedTwice, signature), true);
  // Both signatures cover the same data, and the order decides: with the one from alice first the
  // answer is true, with the one from mallory first it is false.
  for (const [both, expected] of [
    [[...packets, ...other.packets], true],
    [[...other.packets, ...packets], false],
  ] as const)
    assert.equal(await verify(alice.pgp.publicKey, armored(enums.armor.signature, both)), expected);

  // An elliptic curve key of another kind than the identities use. It rejects instead of giving
  // false.
  const { publicKey: ofOtherKind } = await generateKey({ curve: 'nistP256', userIDs: [{ name: 'a' }] });
  await assert.rejects(verify(ofOtherKind, signature));
  // The signature itself is good; the long run of empty lines before it is enough for a refusal.
  await assert.rejects(verify(alice.pgp.publicKey, '\n'.repeat(100_000) + signature));
});
