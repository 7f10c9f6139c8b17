/** Encodes a text as the dark and light squares of a QR code, its modules. */
import { encode } from 'uqr';

/** How much of a QR code may be covered or damaged while it can still be read: about 7, 15, 25 and 30 %. */
export type QrLevel = 'L' | 'M' | 'Q' | 'H';

export interface QrMatrix {
  /** Modules per side. */
  readonly size: number;
  /** A text for each row from the top: "1" is a dark module, "0" a light one. */
  readonly rows: readonly string[];
}

/** Encodes a text as UTF-8. Half of a surrogate pair keeps its value, which `TextEncoder` would replace. */
export function utf8Bytes(text: string): number[] {
  const bytes: number[] = [];
  for (const character of text) {
    const code = character.codePointAt(0) ?? 0;
    const tail = (shift: number) => 0x80 | ((code >> shift) & 63);
    if (code < 0x80) bytes.push(code);
    else if (code < 0x800) bytes.push(0xc0 | (code >> 6), tail(0));
    else if (code < 0x10000) bytes.push(0xe0 | (code >> 12), tail(6), tail(0));
    else bytes.push(0xf0 | (code >> 18), tail(12), tail(6), tail(0));
  }
  return bytes;
}

export function qrMatrix(text: string, level: QrLevel): QrMatrix {
  const { size, data } = encode(utf8Bytes(text), { ecc: level, border: 0, boostEcc: false });
  return { size, rows: data.map((row) => row.map((dark) => (dark ? '1' : '0')).join('')) };
}
