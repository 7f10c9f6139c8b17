/** The primitives over node:crypto. */
import { diffieHellman, hash, scrypt, scryptSync, sign, verify } from 'node:crypto';
import { concatBytes, utf8 } from '../bytes.ts';
import { nodeKeys } from './node-keys.ts';
import type { Primitives } from './types.ts';

export { aeadOpen, aeadOpener, aeadSeal, aeadSealer, rawSpace } from './node-aead.ts';

const HASH_BLOCK = 64;

const x25519 = nodeKeys('x25519');
const ed25519 = nodeKeys('ed25519');

const plain = (data: Buffer): Uint8Array => new Uint8Array(data.buffer, data.byteOffset, data.length);

export const sha256: Primitives['sha256'] = (data) => plain(hash('sha256', data, 'buffer'));

/** Space that every call overwrites. New arrays would cost as much as hashing a short input. */
const innerSpace = new Uint8Array(HASH_BLOCK + 192);
const outer = new Uint8Array(HASH_BLOCK + 32);

/** HMAC by two calls of the hash function. The runtime's Hmac object takes several times as long on a short input. */
export const hmac: Primitives['hmac'] = (key, data) => {
  const short = key.length > HASH_BLOCK ? sha256(key) : key;
  const length = HASH_BLOCK + data.length;
  const inner = length > innerSpace.length ? new Uint8Array(length) : innerSpace.subarray(0, length);
  for (let i = 0; i < HASH_BLOCK; i++) {
    const byte = short[i] ?? 0;
    inner[i] = byte ^ 0x36;
    outer[i] = byte ^ 0x5c;
  }
  inner.set(data, HASH_BLOCK);
  outer.set(hash('sha256', inner, 'buffer'), HASH_BLOCK);
  return sha256(outer);
};

export const hkdf: Primitives['hkdf'] = (input, salt, info, length) => {
  if (length > 255 * 32) throw new RangeError('HKDF: too many bytes asked for');
  const label = typeof info === 'string' ? utf8(info) : info;
  const extracted = hmac(salt, input);
  const output = new Uint8Array(length);
  let block: Uint8Array = new Uint8Array();
  for (let at = 0, counter = 1; at < length; at += 32, counter++) {
    block = hmac(extracted, concatBytes(block, label, Uint8Array.of(counter)));
    output.set(block.subarray(0, length - at), at);
  }
  return output;
};

type Cost = Parameters<Primitives['scryptKey']>[2];
/** Allows twice the memory that a derivation needs. The runtime's own limit is exactly what a password key takes. */
const withRoom = (cost: Cost) => ({ ...cost, maxmem: 256 * cost.r * (cost.N + cost.p) });

export const scryptKey: Primitives['scryptKey'] = (password, salt, cost, length) =>
  plain(scryptSync(password, salt, length, withRoom(cost)));

export const scryptKeySoon: Primitives['scryptKeySoon'] = (password, salt, cost, length) =>
  new Promise((resolve, reject) => {
    scrypt(password, salt, length, withRoom(cost), (error, key) =>
      error ? reject(error) : resolve(plain(key)),
    );
  });

export const x25519Pair: Primitives['x25519Pair'] = x25519.generate;
export const x25519Public: Primitives['x25519Public'] = x25519.publicOf;

export const x25519Shared: Primitives['x25519Shared'] = (privateKey, publicKey) =>
  plain(
    diffieHellman({
      privateKey: x25519.privateObject(privateKey),
      publicKey: x25519.publicObject(publicKey),
    }),
  );

export const ed25519Pair: Primitives['ed25519Pair'] = ed25519.generate;
export const ed25519Public: Primitives['ed25519Public'] = ed25519.publicOf;

export const ed25519Sign: Primitives['ed25519Sign'] = (privateKey, message) =>
  plain(sign(null, message, ed25519.privateObject(privateKey)));

export const ed25519Verify: Primitives['ed25519Verify'] = (publicKey, message, signature) =>
  publicKey.length === 32 &&
  signature.length === 64 &&
  verify(null, message, ed25519.publicObject(publicKey), signature);
