/** A file's ciphertext, part by part. Large files are sealed as they go up, so that memory holds a few parts only. */
import { encryptBlob, encryptRange, randomBytes, v2CipherSize } from '@tarvesk/crypto';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import type { Part } from '../../media-pump.ts';
import type { UploadedBlob } from './types.ts';

export interface SealedFile {
  readonly keys: Pick<UploadedBlob, 'key' | 'nonce' | 'enc'>;
  /** Bytes of ciphertext. */
  readonly length: number;
  /** Seals a part of the file. The result is the same each time, since a lost part is sent again. */
  partOf(part: Part): Promise<Uint8Array>;
}

export function sealWhole(bytes: Uint8Array): SealedFile & { readonly ciphertext: Uint8Array } {
  const { key, nonce, ciphertext } = encryptBlob(bytes);
  return {
    keys: { key: bytesToHex(key), nonce: bytesToHex(nonce) },
    length: ciphertext.length,
    ciphertext,
    partOf: async ({ off, len }) => ciphertext.subarray(off, off + len),
  };
}

export function sealInSegments(bytes: Uint8Array): SealedFile {
  const [key, nonce] = [randomBytes(32), randomBytes(12)];
  return {
    keys: { key: bytesToHex(key), nonce: bytesToHex(nonce), enc: 2 },
    length: v2CipherSize(bytes.length),
    partOf: ({ off, len }) => encryptRange(bytes, key, nonce, off, off + len),
  };
}
