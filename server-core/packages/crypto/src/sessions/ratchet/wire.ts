/** Ratchet messages in memory and as the JSON object that travels. */
import { bytesToHex, hexToBytes } from '../../bytes.ts';

export interface RatchetPacket {
  readonly header: { readonly dh: Uint8Array; readonly pn: number; readonly n: number };
  readonly nonce: Uint8Array;
  readonly ciphertext: Uint8Array;
}

export interface RatchetMessage {
  header: { dh: string; pn: number; n: number };
  nonce: string;
  ciphertext: string;
}

/**
 * Only the byte fields become hex, two digits for each byte; pn and n travel as plain JSON
 * numbers.
 */
export const serializeMessage = ({ header, nonce, ciphertext }: RatchetPacket): RatchetMessage => ({
  header: { dh: bytesToHex(header.dh), pn: header.pn, n: header.n },
  nonce: bytesToHex(nonce),
  ciphertext: bytesToHex(ciphertext),
});

/**
 * The inverse of serializeMessage. hexToBytes does not throw on malformed hex, so a damaged text
 * still gives a packet here, with other bytes in it.
 */
export const deserializeMessage = ({ header, nonce, ciphertext }: RatchetMessage): RatchetPacket => ({
  header: { dh: hexToBytes(header.dh), pn: header.pn, n: header.n },
  nonce: hexToBytes(nonce),
  ciphertext: hexToBytes(ciphertext),
});
