/** The packets that carry a call: a clear header for ordering, the rest sealed under the call's own key. */
import { concatBytes } from '@tarvesk/crypto/bytes';
import { aeadOpen, aeadSeal } from '@tarvesk/crypto/primitives';

export { JitterBuffer } from './jitter.ts';

export interface MediaPacket {
  readonly idx: number;
  readonly timestamp: number;
  readonly ssrc: number;
  readonly payload: Uint8Array;
}

const HEADER_BYTES = 12;
const NONCE_BYTES = 12;

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.length);

/** A nonce must never be used twice, so a sender gives each packet of a stream its own number. */
function nonceOf(ssrc: number, idx: number): Uint8Array {
  const nonce = new Uint8Array(NONCE_BYTES);
  const view = viewOf(nonce);
  view.setUint32(0, ssrc);
  view.setUint32(4, idx);
  return nonce;
}

export function protectPacket(
  key: Uint8Array,
  { idx, timestamp = 0, ssrc, payload }: Omit<MediaPacket, 'timestamp'> & { readonly timestamp?: number },
): Uint8Array {
  const header = new Uint8Array(HEADER_BYTES);
  const view = viewOf(header);
  view.setUint32(0, idx);
  view.setUint32(4, timestamp);
  view.setUint32(8, ssrc);
  return concatBytes(header, aeadSeal(key, nonceOf(ssrc, idx), payload, header));
}

/** Opens a packet. Throws if it was sealed with another key or changed on its way. Callers check stream and order. */
export function unprotectPacket(key: Uint8Array, packet: Uint8Array): MediaPacket {
  if (packet.length < HEADER_BYTES) throw new Error('короткий пакет');
  const header = packet.subarray(0, HEADER_BYTES);
  const view = viewOf(header);
  const [idx, timestamp, ssrc] = [view.getUint32(0), view.getUint32(4), view.getUint32(8)];
  const payload = aeadOpen(key, nonceOf(ssrc, idx), packet.subarray(HEADER_BYTES), header);
  return { idx, timestamp, ssrc, payload };
}
