/** Byte helpers that every program of the network shares. All byte values are `Uint8Array`. */
import { decodeHex, encodeHex } from '#hex';

const encoder = new TextEncoder();

/** The most bytes that the random source gives in one call. */
const RANDOM_MAX = 65536;

export const bytesToHex = (bytes: Uint8Array): string => encodeHex(bytes);

/**
 * Reads hex as all programs of the network do: an odd last digit is ignored, and a bad pair gives a wrong byte, not an error.
 */
export const hexToBytes = (hex: string): Uint8Array => decodeHex(hex);

/** Reads hex that this program itself has written. Anything but whole pairs of digits is an error. */
export function hexToBytesStrict(hex: string): Uint8Array {
  if (hex.length % 2 !== 0 || /[^0-9a-f]/i.test(hex)) throw new SyntaxError('not a hex text');
  return hexToBytes(hex);
}

/** Whether the value is 32 bytes in hex. All public keys and hashes have this form, and the ids that are made of them. */
export const isHex64 = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

/** Joins any number of arrays. `concatBytes` takes only as many as a call may have arguments. */
export function joinBytes(parts: readonly Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}

export const concatBytes = (...parts: Uint8Array[]): Uint8Array => joinBytes(parts);

export function randomBytes(length: number): Uint8Array {
  const bytes = new Uint8Array(length);
  for (let at = 0; at < length; at += RANDOM_MAX) crypto.getRandomValues(bytes.subarray(at, at + RANDOM_MAX));
  return bytes;
}

export const randomHex = (length: number): string => bytesToHex(randomBytes(length));

/** Short texts are encoded into this array. Any text of 256 characters fits. */
const short = new Uint8Array(768);

/**
 * The bytes of a text. Short texts go through an array that is used again: a new one would cost several times as much.
 */
export function utf8(text: string): Uint8Array {
  if (text.length * 3 > short.length) return encoder.encode(text);
  return short.slice(0, encoder.encodeInto(text, short).written);
}

/** Whether two arrays have the same bytes. The time that this takes tells nothing about them but their length. */
export function bytesEqual(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false;
  let difference = 0;
  for (let i = 0; i < a.length; i++) difference |= (a[i] ?? 0) ^ (b[i] ?? 0);
  return difference === 0;
}

export const textEqual = (a: string, b: string): boolean => bytesEqual(utf8(a), utf8(b));
