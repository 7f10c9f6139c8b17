/** Pads packets to a few sizes, so that a node can't tell how long a message is. */
import { utf8 } from '@tarvesk/crypto/bytes';

const BUCKETS = [256, 512, 1024, 4096, 16_384, 65_536, 262_144, 1_048_576] as const;
const LARGEST = 1_048_576;
const LENGTH_BYTES = 4;

export const bucketFor = (bytes: number): number =>
  BUCKETS.find((bucket) => bucket >= bytes) ?? Math.ceil(bytes / LARGEST) * LARGEST;

const viewOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.length);

export function padTo(payload: Uint8Array | string): Uint8Array {
  const bytes = typeof payload === 'string' ? utf8(payload) : payload;
  const padded = new Uint8Array(bucketFor(bytes.length + LENGTH_BYTES));
  viewOf(padded).setUint32(0, bytes.length);
  padded.set(bytes, LENGTH_BYTES);
  return padded;
}

/** Takes the padding off a packet. Never throws: a damaged packet gives the bytes that are there. */
export function unpad(padded: Uint8Array): Uint8Array {
  if (padded.length < LENGTH_BYTES) return padded;
  return padded.subarray(LENGTH_BYTES, LENGTH_BYTES + viewOf(padded).getUint32(0));
}
