/** Byte arrays sealed whole under one key. */
import { randomBytes } from '../bytes.ts';
import { aeadOpen, aeadSeal } from '../primitives.ts';

/**
 * Segmented blobs have this shape too, with no mark to tell them apart, so the caller must know
 * which function opens one.
 */
export interface SealedBlob {
  readonly key: Uint8Array;
  readonly nonce: Uint8Array;
  readonly ciphertext: Uint8Array;
}

export function encryptBlob(bytes: Uint8Array, key = randomBytes(32)): SealedBlob {
  // New on each call, because a caller may pass one key twice and a nonce must not repeat under a
  // key.
  const nonce = randomBytes(12);
  return { key, nonce, ciphertext: aeadSeal(key, nonce, bytes) };
}

export const decryptBlob = (key: Uint8Array, nonce: Uint8Array, ciphertext: Uint8Array): Uint8Array =>
  aeadOpen(key, nonce, ciphertext);
