/** ChaCha20-Poly1305 without the runtime's help. */
import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import type { Primitives } from './types.ts';

export const rawSpace: Primitives['rawSpace'] = (length) => new Uint8Array(length);

export const aeadSeal: Primitives['aeadSeal'] = (key, nonce, plaintext, aad) =>
  chacha20poly1305(key, nonce, aad).encrypt(plaintext);

export const aeadOpen: Primitives['aeadOpen'] = (key, nonce, sealed, aad) =>
  chacha20poly1305(key, nonce, aad).decrypt(sealed);

export const aeadSealer: Primitives['aeadSealer'] = (key) => (target, nonce, plaintext) => {
  chacha20poly1305(key, nonce).encrypt(plaintext, target);
};

export const aeadOpener: Primitives['aeadOpener'] = (key) => (target, nonce, sealed) => {
  chacha20poly1305(key, nonce).decrypt(sealed, target);
};
