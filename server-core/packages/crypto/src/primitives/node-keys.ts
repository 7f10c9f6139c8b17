/** Turns raw 32-byte keys into key objects of node:crypto, and keeps them. Making one costs as much as using it. */
import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import type { KeyPair } from './types.ts';

/** A key in DER form is one of these prefixes, followed by the raw key. */
const CURVES = {
  x25519: {
    privatePrefix: Buffer.from('302e020100300506032b656e04220420', 'hex'),
    publicPrefix: Buffer.from('302a300506032b656e032100', 'hex'),
    generate: () => generateKeyPairSync('x25519'),
  },
  ed25519: {
    privatePrefix: Buffer.from('302e020100300506032b657004220420', 'hex'),
    publicPrefix: Buffer.from('302a300506032b6570032100', 'hex'),
    generate: () => generateKeyPairSync('ed25519'),
  },
};
const MAX_PUBLIC_KEYS = 1024;

interface KnownKey {
  readonly bytes: string;
  readonly object: KeyObject;
}

interface NodeKeys {
  generate(): KeyPair;
  publicOf(privateKey: Uint8Array): Uint8Array;
  privateObject(key: Uint8Array): KeyObject;
  publicObject(key: Uint8Array): KeyObject;
}

const textOf = (key: Uint8Array): string =>
  Buffer.from(key.buffer, key.byteOffset, key.length).toString('latin1');

const memberOf = (text: string | undefined): Uint8Array =>
  new Uint8Array(Buffer.from(text ?? '', 'base64url'));

function der(prefix: Uint8Array, key: Uint8Array): Buffer {
  if (key.length !== 32) throw new RangeError(`a key has 32 bytes, not ${key.length}`);
  return Buffer.concat([prefix, key]);
}

export function nodeKeys(curve: keyof typeof CURVES): NodeKeys {
  const { privatePrefix, publicPrefix, generate } = CURVES[curve];
  const publicKeys = new Map<string, KeyObject>();
  // A key object is kept only as long as the caller's array. So no private key stays in memory after its owner drops
  // it.
  const privateKeys = new WeakMap<Uint8Array, KnownKey>();

  function privateObject(key: Uint8Array): KeyObject {
    const bytes = textOf(key);
    const known = privateKeys.get(key);
    // The caller may have written another key into the array.
    if (known?.bytes === bytes) return known.object;
    const object = createPrivateKey({ key: der(privatePrefix, key), format: 'der', type: 'pkcs8' });
    privateKeys.set(key, { bytes, object });
    return object;
  }

  return {
    generate() {
      const object = generate().privateKey;
      const { d, x } = object.export({ format: 'jwk' });
      const privateKey = memberOf(d);
      privateKeys.set(privateKey, { bytes: textOf(privateKey), object });
      return { privateKey, publicKey: memberOf(x) };
    },

    publicOf: (privateKey) => memberOf(privateObject(privateKey).export({ format: 'jwk' }).x),

    privateObject,

    publicObject(key) {
      const bytes = textOf(key);
      const known = publicKeys.get(bytes);
      if (known) return known;
      const object = createPublicKey({ key: der(publicPrefix, key), format: 'der', type: 'spki' });
      const oldest = publicKeys.size < MAX_PUBLIC_KEYS ? undefined : publicKeys.keys().next().value;
      if (oldest !== undefined) publicKeys.delete(oldest);
      publicKeys.set(bytes, object);
      return object;
    },
  };
}
