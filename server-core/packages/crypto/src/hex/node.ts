/** Hex texts through the runtime's Buffer, which is many times faster on long ones. */
import * as portable from './portable.ts';

const SHORT = 64;

export const encodeHex = (bytes: Uint8Array): string =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('hex');

export function decodeHex(hex: string): Uint8Array {
  // Buffer reads only the low byte of a wide character, and may take it for a digit. So it gets no such text.
  if (hex.length <= SHORT || Buffer.byteLength(hex) !== hex.length) return portable.decodeHex(hex);
  const bytes = new Uint8Array(hex.length >> 1);
  // Buffer stops at the first pair that is no hex. Then the portable code reads the text.
  const written = Buffer.from(bytes.buffer).write(hex, 'hex');
  return written === bytes.length ? bytes : portable.decodeHex(hex);
}
