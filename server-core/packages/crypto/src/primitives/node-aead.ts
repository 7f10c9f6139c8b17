/** ChaCha20-Poly1305 on Node. The runtime's cipher is faster on long inputs, portable code on short ones. */
import { createCipheriv, createDecipheriv, createSecretKey, getCiphers, type KeyObject } from 'node:crypto';
import * as portable from './portable-aead.ts';
import type { Primitives } from './types.ts';

const CIPHER = 'chacha20-poly1305';
const TAG = 16;
const OPTIONS = { authTagLength: TAG };

/** The shortest input for the runtime's cipher. Some desktop runtimes are built without it. */
const nativeFrom = getCiphers().includes(CIPHER) ? 2048 : Number.POSITIVE_INFINITY;

/** Seals with a key object. With plain bytes, the runtime takes four times as long to set up the cipher. */
function seal(
  target: Uint8Array,
  key: KeyObject,
  nonce: Uint8Array,
  plaintext: Uint8Array,
  aad?: Uint8Array,
): void {
  const cipher = createCipheriv(CIPHER, key, nonce, OPTIONS);
  if (aad) cipher.setAAD(aad, { plaintextLength: plaintext.length });
  target.set(cipher.update(plaintext));
  cipher.final();
  target.set(cipher.getAuthTag(), plaintext.length);
}

function open(key: KeyObject, nonce: Uint8Array, sealed: Uint8Array, aad?: Uint8Array): Buffer {
  const length = sealed.length - TAG;
  const decipher = createDecipheriv(CIPHER, key, nonce, OPTIONS);
  if (aad) decipher.setAAD(aad, { plaintextLength: length });
  decipher.setAuthTag(sealed.subarray(length));
  const plaintext = decipher.update(sealed.subarray(0, length));
  decipher.final();
  return plaintext;
}

/** Gives an array without filling it with zeros. On a large file, that would cost a tenth of the cipher's own time. */
export const rawSpace: Primitives['rawSpace'] = (length) =>
  new Uint8Array(Buffer.allocUnsafeSlow(length).buffer);

export const aeadSeal: Primitives['aeadSeal'] = (key, nonce, plaintext, aad) => {
  if (plaintext.length < nativeFrom) return portable.aeadSeal(key, nonce, plaintext, aad);
  const sealed = rawSpace(plaintext.length + TAG);
  seal(sealed, createSecretKey(key), nonce, plaintext, aad);
  return sealed;
};

export const aeadOpen: Primitives['aeadOpen'] = (key, nonce, sealed, aad) => {
  if (sealed.length < nativeFrom) return portable.aeadOpen(key, nonce, sealed, aad);
  const plaintext = open(createSecretKey(key), nonce, sealed, aad);
  return new Uint8Array(plaintext.buffer, plaintext.byteOffset, plaintext.length);
};

export const aeadSealer: Primitives['aeadSealer'] = (key) => {
  const [sealShort, keyObject] = [portable.aeadSealer(key), createSecretKey(key)];
  return (target, nonce, plaintext) => {
    if (plaintext.length < nativeFrom) sealShort(target, nonce, plaintext);
    else seal(target, keyObject, nonce, plaintext);
  };
};

export const aeadOpener: Primitives['aeadOpener'] = (key) => {
  const [openShort, keyObject] = [portable.aeadOpener(key), createSecretKey(key)];
  return (target, nonce, sealed) => {
    if (sealed.length < nativeFrom) openShort(target, nonce, sealed);
    else target.set(open(keyObject, nonce, sealed));
  };
};
