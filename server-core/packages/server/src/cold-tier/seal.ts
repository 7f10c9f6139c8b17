/** Seals chunks for the distributed drive, with a key that only this homeserver can derive. */
import { bytesToHex, concatBytes, hexToBytes, randomBytes, utf8 } from '@tarvesk/crypto/bytes';
import { aeadOpen, aeadSeal, sha256 } from '@tarvesk/crypto/primitives';
import { COLD_CHUNK } from '../storage/index.ts';

export const CHUNK = COLD_CHUNK;
/** Files below this size share a chunk with others. */
export const PACK_SMALL = 256 * 1024;
export const PACK_TARGET = 2 * 1024 * 1024;

const NONCE_BYTES = 12;

export const coldKeyFrom = (edPriv: Uint8Array): Uint8Array =>
  sha256(concatBytes(utf8('tarvesk/cold-tier/v1'), edPriv));

/** Seals a chunk into `ct`. To open it one also needs the nonce `n`, which only the homeserver keeps. */
export function sealChunk(key: Uint8Array, plain: Uint8Array): { n: string; ct: Uint8Array } {
  const nonce = randomBytes(NONCE_BYTES);
  return { n: bytesToHex(nonce), ct: aeadSeal(key, nonce, plain) };
}

/** Opens a sealed chunk. Throws when it was changed, or sealed with another key. */
export const openChunk = (key: Uint8Array, n: string, ct: Uint8Array): Uint8Array =>
  aeadOpen(key, hexToBytes(n), ct);
