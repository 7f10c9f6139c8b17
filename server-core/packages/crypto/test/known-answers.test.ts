/** Answers computed with an independent program from the constructions, since other programs hold the other end. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  acceptSession,
  bytesToHex,
  type DhPair,
  deriveKeyFromPassword,
  derivePasswordKeys,
  deserializeMessage,
  ekDecrypt,
  ekDeriveFor,
  ekEncrypt,
  ekOpen,
  groupLockHash,
  openJSON,
} from '../src/index.ts';
import { x25519Public } from '../src/primitives.ts';

/**
 * Keys of one repeated byte, so that the other program can be given the same input easily.
 */
const bytes = (value: number): Uint8Array => new Uint8Array(32).fill(value);
/**
 * The public half is computed, so only the private byte has to be agreed on.
 */
const pair = (value: number): DhPair => ({ priv: bytes(value), pub: x25519Public(bytes(value)) });
/**
 * Twelve bytes, fixed because a random nonce would give no repeatable answer. Every sealed value
 * below was made with it.
 */
const NONCE = '000102030405060708090a0b';
const ALICE = 'alice:example.org';

test('keys from a password', async () => {
  const password = 'пароль 1';
  // The user id goes in beside the password. One call gives two separate keys, and
  // deriveKeyFromPassword gives a third value from the same input.
  const { authKey, wrapKey } = await derivePasswordKeys(password, ALICE);
  assert.equal(authKey, '040a79efe5770253bddf728ec23b95b46e54620ca4a7e815a47c196f89d35ec9');
  assert.equal(bytesToHex(wrapKey), '8e3ba4266e411960868a8bdbc5f301354c883b775c45fad28a735be984cc87f0');
  assert.equal(
    bytesToHex(deriveKeyFromPassword(password, ALICE)),
    '9cab5b7201928557c370a37e967b6f34e294cd692fc8de1366a2a26f8b955e1c',
  );
  assert.equal(
    groupLockHash(password, '00112233445566778899aabbccddeeff'),
    'b9d8a5478108d72e4fe174f08298fe2524b6b3b8550d14d3c54344fa153c0190',
  );
});

test('sealed JSON', () => {
  // The nonce and the ciphertext in hex, with a dot between them. The JSON text has 19 bytes in
  // UTF-8; with the tag of 16 that makes 35 bytes, or 70 digits.
  const sealed = `${NONCE}.5757219bbc277ea3354c5afb93740e198d8b99fe68a91e68fc54bd0d54e64901809ff1`;
  assert.deepEqual(openJSON(bytes(7), sealed), { имя: [1, null] });
  // Whatever follows a second dot is ignored.
  assert.deepEqual(openJSON(bytes(7), `${sealed}.more`), { имя: [1, null] });
});

test('epoch keys', () => {
  const epochKey = { id: '0123456789abcdef', key: '11'.repeat(32), createdAt: 1, activeAt: 2 };
  // The key for one user: the id and the key are derived anew, while both times are carried over
  // unchanged.
  const derived = ekDeriveFor(epochKey, ALICE);
  assert.deepEqual(derived, {
    id: '1a939a79c9b80df16816d276397d0322',
    key: 'a220b6b3f993d6b92a10f59cdec30cf2fc031073d29c3493b635b139e150eae1',
    createdAt: 1,
    activeAt: 2,
  });
  // Six Cyrillic letters take 12 bytes, and the tag adds 16, so ct has 56 digits.
  const payload = { nonce: NONCE, ct: '60934338083803d77afaec668a5c857f91c210df596aa0abaf49815b' };
  assert.equal(ekDecrypt(derived.key, 'msg-1', 'bob|msg-1|kid', payload), 'привет');
  // The nonce is chosen inside, so this result cannot be compared with a fixed text, only opened
  // again.
  const own = ekEncrypt(derived.key, 'msg-2', 'bob|msg-2|kid', 'ещё');
  assert.equal(ekDecrypt(derived.key, 'msg-2', 'bob|msg-2|kid', own), 'ещё');
  // The message id and the text after it are each bound to the ciphertext. Here only the id is
  // wrong, in the next check only the text.
  assert.throws(() => ekDecrypt(derived.key, 'msg-1', 'bob|msg-2|kid', own));
  assert.throws(() => ekDecrypt(derived.key, 'msg-2', 'bob|msg-2|other', own));
});

test('a sealed box', () => {
  const recipient = pair(0x22);
  const box = {
    eph: '9a4503a98ab10fe8d354c9c42cbd0c9d7944f52e7d14d8ea59775e7dc9e3bf4b',
    nonce: NONCE,
    ct: 'ac5513f776cb548d6eceb5943e7f149e8e12735eb9bb634f1a287c26',
  };
  // Opening takes the sender's long-term public key as well as the ephemeral one in the box, so
  // the box opens only under the right sender.
  const sender = bytesToHex(pair(0x21).pub);
  assert.deepEqual(ekOpen(recipient.priv, recipient.pub, sender, box), { k: '00ff' });
});

/**
 * The public key in the header of all four messages. It is the same with and without a one-time
 * prekey.
 */
const DH = 'e5cde2019dc0b3e464d3d8e12952426e0acca21beabd1e499fb0265bd1e9614d';

// All keys are the same in both rows. The ciphertexts differ because the one-time prekey, when it
// is used, adds a fourth agreement to the secret.
for (const [name, usedOtk, ciphertexts] of [
  [
    'with a one-time prekey',
    'cafe0001',
    [
      '189158685cd35ec3f7bcb14391b561ec6fd70f42172a875e1138cedbf90b7a7d8e43bc9c',
      '1cecf02c01cf304c75aa4e0c74fac6277359fb59dea79c4b5e79fbf114829baed6021af1',
    ],
  ],
  [
    'without one',
    null,
    [
      'b7048abaa25bbd1595fece1ab9ecc4f1dcfc1f8714b9ba06ae3f7c9001cb542f63b3b203',
      'd264fdad7fd383f2eb89ce8dd474413edffbc3a11a1889387f67befa18a99c4ba320c671',
    ],
  ],
] as const) {
  test(`a handshake and its first messages ${name}`, () => {
    // acceptSession reads nothing but the identity key here, so the other members can stay empty.
    const bob = { name: '', userId: '', pgp: { privateKey: '', publicKey: '' }, identityKey: pair(0x33) };
    // The one-time prekey is in the state in both rows; with usedOtk null it must be left out of
    // the secret.
    const preKeys = { signedPreKey: pair(0x34), oneTimePreKeys: [{ id: 'cafe0001', ...pair(0x35) }] };
    const session = acceptSession(bob, preKeys, {
      identityKey: '04f5f29162c31a8defa18e6e742224ee806fc1718a278be859ba5620402b8f3a',
      ephemeralKey: '59d9225473451efffe6b36dbcaefdbf7b1895de62084509a7f5b58bf01d06418',
      usedOtk,
    });
    // One session opens both messages in turn, so the second also checks the state that the first
    // one left behind. Each text ends in its own number.
    for (const [n, ciphertext] of ciphertexts.entries()) {
      const message = deserializeMessage({ header: { dh: DH, pn: 0, n }, nonce: NONCE, ciphertext });
      assert.equal(session.decrypt(message), `сообщение ${n}`);
    }
  });
}
