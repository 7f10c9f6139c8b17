/*
 * Runs the two implementations of the cryptographic primitives, Node's own and the portable one,
 * through the same checks. Each is first held to published answers and to the refusal of bad
 * input. Then both get the same random input and must return equal bytes, because data sealed or
 * signed with one has to be readable with the other. The last test concerns only the native set
 * and keys that change in place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bytesToHex, hexToBytes, randomBytes, utf8 } from '../src/bytes.ts';
import * as native from '../src/primitives/node.ts';
import * as portable from '../src/primitives/portable.ts';
import type { Primitives } from '../src/primitives/types.ts';

/**
 * The type makes the compiler check that each module offers the whole set.
 */
const SETS: [string, Primitives][] = [
  ['node', native],
  ['portable', portable],
];

const SEED = hexToBytes('9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60');

for (const [name, set] of SETS) {
  test(`${name} primitives give the published answers`, () => {
    const text = utf8(
      "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would be it.",
    );
    // The bytes 0x80 to 0x9f, as the published example has them.
    const key = Uint8Array.from({ length: 32 }, (_, i) => 0x80 + i);
    const nonce = hexToBytes('070000004041424344454647');
    const aad = hexToBytes('50515253c0c1c2c3c4c5c6c7');
    const okm = '3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865';
    // HKDF takes its info as bytes here and as text further down. Of the sealed text only the end
    // is compared: the ciphertext is as long as the plain text, so what follows text.length is the
    // tag.
    const cases: [string, Uint8Array, string][] = [
      [
        'SHA-256',
        set.sha256(utf8('abc')),
        'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
      ],
      [
        'HMAC',
        set.hmac(utf8('Jefe'), utf8('what do ya want for nothing?')),
        '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843',
      ],
      [
        'HKDF',
        set.hkdf(
          new Uint8Array(22).fill(11),
          hexToBytes('000102030405060708090a0b0c'),
          hexToBytes('f0f1f2f3f4f5f6f7f8f9'),
          42,
        ),
        okm,
      ],
      [
        'the tag of ChaCha20-Poly1305',
        set.aeadSeal(key, nonce, text, aad).subarray(text.length),
        '1ae10b594f09e26a7e902ecbd0600691',
      ],
    ];
    for (const [what, actual, expected] of cases) assert.equal(bytesToHex(actual), expected, what);
  });

  test(`${name} primitives refuse what is forged or malformed`, () => {
    const { privateKey, publicKey } = set.ed25519Pair();
    const message = utf8('text');
    const signature = set.ed25519Sign(privateKey, message);
    assert.equal(set.ed25519Verify(publicKey, message, signature), true);
    assert.equal(set.ed25519Verify(publicKey, utf8('Text'), signature), false);
    // Keys and signatures of a wrong length, or that are no valid key, must give false. An
    // exception here would reach callers that expect a plain answer.
    assert.equal(set.ed25519Verify(publicKey.subarray(1), message, signature), false);
    assert.equal(set.ed25519Verify(publicKey, message, signature.subarray(1)), false);
    assert.equal(set.ed25519Verify(new Uint8Array(32).fill(255), message, signature), false);

    // The key was made for Ed25519, but any 32 bytes serve as an X25519 private key. Here refusal
    // means throwing, not a return value.
    assert.throws(() => set.x25519Shared(privateKey, new Uint8Array(32)), 'a shared secret of zeros');
    assert.throws(() => set.x25519Shared(privateKey, new Uint8Array(31)));

    const [key, nonce] = [randomBytes(32), randomBytes(12)];
    // An empty text, which is sealed to a bare tag, and a long one.
    for (const length of [0, 5000]) {
      const sealed = set.aeadSeal(key, nonce, new Uint8Array(length));
      // The index just after the ciphertext is the first byte of the tag, so the data is intact
      // and only the tag is wrong.
      sealed[length] = (sealed[length] ?? 0) ^ 1;
      assert.throws(() => set.aeadOpen(key, nonce, sealed));
      // Shorter than a tag of 16 bytes, so there is nothing that could be checked.
      assert.throws(() => set.aeadOpen(key, nonce, sealed.subarray(0, 15)));
    }
  });
}

test('both sets of primitives give the same bytes', async () => {
  // The salt also serves as the HMAC key, as additional data and as the signed message. With 80
  // bytes it is longer than the 64-byte block of SHA-256, so HMAC has to hash it first.
  const [key, salt, nonce] = [randomBytes(32), randomBytes(80), randomBytes(12)];
  // Returns the results in a fixed order, so the two lists can be compared entry by entry.
  const outputs = ({ hmac, hkdf, ...set }: Primitives) => [
    ...[0, 1, 300].map((length) => hmac(salt, new Uint8Array(length))),
    ...[1, 64, 100].map((length) => hkdf(key, salt, 'подпись', length)),
    // Short and long inputs take different ways.
    ...[0, 100, 2047, 2048, 70_000].flatMap((length) => {
      // The sealed bytes and the opened ones are both kept, so a fault in either direction shows.
      const sealed = set.aeadSeal(key, nonce, new Uint8Array(length), salt);
      return [sealed, set.aeadOpen(key, nonce, sealed, salt)];
    }),
    set.scryptKey(utf8('пароль'), salt, { N: 1024, r: 8, p: 1 }, 32),
    set.x25519Public(key),
    set.x25519Shared(key, set.x25519Public(SEED)),
    set.ed25519Public(SEED),
    set.ed25519Sign(SEED, salt),
  ];
  const [fromNative, fromPortable] = [outputs(native), outputs(portable)];
  assert.deepEqual(fromNative, fromPortable);
  const password = [utf8('пароль'), salt, { N: 1024, r: 8, p: 1 }, 32] as const;
  // The asynchronous form of each set must give the same key as the synchronous native one.
  for (const set of [native, portable])
    assert.deepEqual(await set.scryptKeySoon(...password), native.scryptKey(...password));
  // Node's crypto returns Buffers, whose slice and toString behave differently from those of a
  // plain Uint8Array. Callers must get the plain type from either set.
  assert.ok(fromNative.every((bytes) => Object.getPrototypeOf(bytes) === Uint8Array.prototype));
});

test('a private key that was overwritten in place is not taken for the old one', () => {
  const key = randomBytes(32);
  const before = native.x25519Public(key);
  // The array object stays the same and only its content changes, so a key remembered by object
  // alone would give the old result.
  key.fill(7);
  assert.notDeepEqual(native.x25519Public(key), before);
  // Being different from before is not enough: the portable set confirms that the result belongs
  // to the new content.
  assert.deepEqual(native.x25519Public(key), portable.x25519Public(key));
});
