/** Hex texts without the runtime's help. */
const DIGITS = '0123456789abcdef';
const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'));

const VALUES = new Uint8Array(128);
for (let value = 0; value < 16; value++) {
  const digit = DIGITS.charAt(value);
  VALUES[digit.charCodeAt(0)] = value;
  VALUES[digit.toUpperCase().charCodeAt(0)] = value;
}

export function encodeHex(bytes: Uint8Array): string {
  let text = '';
  for (let i = 0; i < bytes.length; i++) text += HEX[bytes[i] ?? 0];
  return text;
}

/** Reads hex. An odd last digit is left out, and a character that is no digit counts as 0. */
export function decodeHex(hex: string): Uint8Array {
  const bytes = new Uint8Array(hex.length >> 1);
  for (let i = 0; i < bytes.length; i++) {
    const high = VALUES[hex.charCodeAt(2 * i)] ?? 0;
    const low = VALUES[hex.charCodeAt(2 * i + 1)] ?? 0;
    bytes[i] = (high << 4) | low;
  }
  return bytes;
}
