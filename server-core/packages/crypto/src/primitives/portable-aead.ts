/** ChaCha20-Poly1305 without the runtime's help. */
import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import type { Primitives } from './types.ts';

export const aeadSeal: Primitives['aeadSeal'] = (key, nonce, plaintext, aad) =>
  chacha20poly1305(key, nonce, aad).encrypt(plaintext);

export const aeadOpen: Primitives['aeadOpen'] = (key, nonce, sealed, aad) =>
  chacha20poly1305(key, nonce, aad).decrypt(sealed);

export const aeadSealInto: Primitives['aeadSealInto'] = (target, key, nonce, plaintext) => {
  chacha20poly1305(key, nonce).encrypt(plaintext, target);
};

export const aeadOpenInto: Primitives['aeadOpenInto'] = (target, key, nonce, sealed) => {
  chacha20poly1305(key, nonce).decrypt(sealed, target);
};
