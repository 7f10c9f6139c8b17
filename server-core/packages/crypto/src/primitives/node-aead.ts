/** ChaCha20-Poly1305 by whichever form is faster: a cipher object of the runtime pays off on long inputs only. */
import { createCipheriv, createDecipheriv, getCiphers } from 'node:crypto';
import * as portable from './portable-aead.ts';
import type { Primitives } from './types.ts';

const CIPHER = 'chacha20-poly1305';
const TAG = 16;
const OPTIONS = { authTagLength: TAG };

/** Some desktop runtimes are built without the cipher. */
const nativeFrom = getCiphers().includes(CIPHER) ? 4096 : Number.POSITIVE_INFINITY;

function seal(
  target: Uint8Array,
  key: Uint8Array,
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

function open(key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, aad?: Uint8Array): Buffer {
  const length = sealed.length - TAG;
  const decipher = createDecipheriv(CIPHER, key, nonce, OPTIONS);
  if (aad) decipher.setAAD(aad, { plaintextLength: length });
  decipher.setAuthTag(sealed.subarray(length));
  const plaintext = decipher.update(sealed.subarray(0, length));
  decipher.final();
  return plaintext;
}

export const aeadSeal: Primitives['aeadSeal'] = (key, nonce, plaintext, aad) => {
  if (plaintext.length < nativeFrom) return portable.aeadSeal(key, nonce, plaintext, aad);
  const sealed = new Uint8Array(plaintext.length + TAG);
  seal(sealed, key, nonce, plaintext, aad);
  return sealed;
};

export const aeadOpen: Primitives['aeadOpen'] = (key, nonce, sealed, aad) => {
  if (sealed.length < nativeFrom) return portable.aeadOpen(key, nonce, sealed, aad);
  const plaintext = open(key, nonce, sealed, aad);
  return new Uint8Array(plaintext.buffer, plaintext.byteOffset, plaintext.length);
};

export const aeadSealInto: Primitives['aeadSealInto'] = (target, key, nonce, plaintext) => {
  if (plaintext.length < nativeFrom) portable.aeadSealInto(target, key, nonce, plaintext);
  else seal(target, key, nonce, plaintext);
};

export const aeadOpenInto: Primitives['aeadOpenInto'] = (target, key, nonce, sealed) => {
  if (sealed.length < nativeFrom) portable.aeadOpenInto(target, key, nonce, sealed);
  else target.set(open(key, nonce, sealed));
};
