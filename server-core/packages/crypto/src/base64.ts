/** Base64 in plain code. Some hosts offer no functions for it, or only for texts. */
const DIGITS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';

export function bytesToB64(bytes: Uint8Array): string {
  let text = '';
  for (let i = 0; i < bytes.length; i += 3) {
    const group = ((bytes[i] ?? 0) << 16) | ((bytes[i + 1] ?? 0) << 8) | (bytes[i + 2] ?? 0);
    const digits = Math.min(bytes.length - i, 3) + 1;
    for (let d = 0; d < digits; d++) text += DIGITS[(group >> (18 - 6 * d)) & 63];
  }
  return text.padEnd(Math.ceil(text.length / 4) * 4, '=');
}

/** Base64 in the form for links and DNS texts, without padding. */
export const bytesToB64u = (bytes: Uint8Array): string =>
  bytesToB64(bytes).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');

export function b64uToBytes(text: string): Uint8Array {
  const digits = text.replace(/=+$/, '').replaceAll('-', '+').replaceAll('_', '/');
  if (!/^[A-Za-z0-9+/]*$/.test(digits) || digits.length % 4 === 1) throw new Error('base64');
  return Uint8Array.from(atob(digits), (character) => character.charCodeAt(0));
}
