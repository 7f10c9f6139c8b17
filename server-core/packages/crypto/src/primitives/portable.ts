/** The primitives for host apps without Node. */
import { ed25519, x25519 } from '@noble/curves/ed25519.js';
import { hkdf as nobleHkdf } from '@noble/hashes/hkdf.js';
import { hmac as nobleHmac } from '@noble/hashes/hmac.js';
import { scrypt, scryptAsync } from '@noble/hashes/scrypt.js';
import { sha256 as nobleSha256 } from '@noble/hashes/sha2.js';
import { utf8 } from '../bytes.ts';
import type { KeyPair, Primitives } from './types.ts';

export { aeadOpen, aeadOpener, aeadSeal, aeadSealer, rawSpace } from './portable-aead.ts';

const pairOf = ({ secretKey, publicKey }: { secretKey: Uint8Array; publicKey: Uint8Array }): KeyPair => ({
  privateKey: secretKey,
  publicKey,
});

export const sha256: Primitives['sha256'] = (data) => nobleSha256(data);

export const hmac: Primitives['hmac'] = (key, data) => nobleHmac(nobleSha256, key, data);

export const hkdf: Primitives['hkdf'] = (input, salt, info, length) =>
  nobleHkdf(nobleSha256, input, salt, typeof info === 'string' ? utf8(info) : info, length);

export const scryptKey: Primitives['scryptKey'] = (password, salt, cost, length) =>
  scrypt(password, salt, { ...cost, dkLen: length });

export const scryptKeySoon: Primitives['scryptKeySoon'] = (password, salt, cost, length) =>
  scryptAsync(password, salt, { ...cost, dkLen: length });

export const x25519Pair: Primitives['x25519Pair'] = () => pairOf(x25519.keygen());

export const x25519Public: Primitives['x25519Public'] = (privateKey) => x25519.getPublicKey(privateKey);

export const x25519Shared: Primitives['x25519Shared'] = (privateKey, publicKey) =>
  x25519.getSharedSecret(privateKey, publicKey);

export const ed25519Pair: Primitives['ed25519Pair'] = () => pairOf(ed25519.keygen());

export const ed25519Public: Primitives['ed25519Public'] = (privateKey) => ed25519.getPublicKey(privateKey);

export const ed25519Sign: Primitives['ed25519Sign'] = (privateKey, message) =>
  ed25519.sign(message, privateKey);

export const ed25519Verify: Primitives['ed25519Verify'] = (publicKey, message, signature) => {
  try {
    // Strict checks, as on Node: both sets of primitives must accept the same signatures.
    return ed25519.verify(signature, message, publicKey, { zip215: false });
  } catch {
    return false;
  }
};
