/** Where the segments of a segmented blob lie, and the nonce of each. */

/** The bytes of plaintext in a segment, and those of the tag that sealing adds to it. */
export const BLOB_SEG = 131072;
export const BLOB_TAG = 16;
export const SEALED_SEG = BLOB_SEG + BLOB_TAG;

interface SegmentRange {
  /** First and last segment. */
  i0: number;
  i1: number;
  /** The ciphertext bytes to fetch: from ctStart up to but not including ctEnd. */
  ctStart: number;
  ctEnd: number;
  /** Where segment `i0` begins in the plaintext. */
  ptStart: number;
}

/** An empty file is one empty segment. */
export const segCount = (size: number): number => Math.max(1, Math.ceil(size / BLOB_SEG));

export const v2CipherSize = (size: number): number => size + segCount(size) * BLOB_TAG;

/** A segment's nonce has its number, and a mark on the last one. So no segment can be moved or cut off. */
export function segNonce(base: Uint8Array, index: number, last: boolean): Uint8Array {
  const nonce = Uint8Array.from(base.subarray(0, 12));
  new DataView(nonce.buffer).setUint32(7, index);
  nonce[11] = last ? 1 : 0;
  return nonce;
}

const clamp = (value: number, low: number, high: number): number => Math.min(Math.max(value, low), high);

/** The segments that hold the plaintext range from start up to but not including end. */
export function v2Range(size: number, start: number, end: number): SegmentRange {
  const from = clamp(start, 0, size);
  const to = clamp(end, from, size);
  const i0 = Math.floor(from / BLOB_SEG);
  const i1 = Math.min(Math.max(i0, Math.ceil(to / BLOB_SEG) - 1), segCount(size) - 1);
  return {
    i0,
    i1,
    ctStart: i0 * SEALED_SEG,
    ctEnd: Math.min(v2CipherSize(size), (i1 + 1) * SEALED_SEG),
    ptStart: i0 * BLOB_SEG,
  };
}
