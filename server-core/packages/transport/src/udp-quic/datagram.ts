/** The datagrams of calls. To an observer they look like those of a widespread web protocol. */

export const INNER_MEDIA = 0;
export const INNER_PROBE = 1;
export const INNER_PROBE_ACK = 2;

const QUIC_HEADER_BYTES = 12;
export const CONN_ID_BYTES = 8;

const HEADER_BYTE = 0x40;

/** Whether bytes can be a datagram of any call. */
export const isQuicLike = (datagram: Uint8Array): boolean =>
  datagram.length >= QUIC_HEADER_BYTES && datagram[0] === HEADER_BYTE;

export function wrapQuic(
  connId: Uint8Array,
  packetNumber: number,
  innerType: number,
  body: Uint8Array = new Uint8Array(),
  offset = 0,
  length = body.length - offset,
): Uint8Array {
  const datagram = new Uint8Array(QUIC_HEADER_BYTES + length);
  datagram[0] = HEADER_BYTE;
  datagram.set(connId.subarray(0, CONN_ID_BYTES), 1);
  datagram[9] = packetNumber >> 8;
  datagram[10] = packetNumber;
  datagram[11] = innerType;
  datagram.set(body.subarray(offset, offset + length), QUIC_HEADER_BYTES);
  return datagram;
}

export function quicMatches(datagram: Uint8Array, length: number, connId: Uint8Array): boolean {
  if (length < QUIC_HEADER_BYTES || datagram[0] !== HEADER_BYTE) return false;
  for (let i = 0; i < CONN_ID_BYTES; i++) if (datagram[1 + i] !== connId[i]) return false;
  return true;
}

export const quicInnerType = (datagram: Uint8Array): number => datagram[11] ?? -1;

export const quicBody = (datagram: Uint8Array): Uint8Array => datagram.slice(QUIC_HEADER_BYTES);
