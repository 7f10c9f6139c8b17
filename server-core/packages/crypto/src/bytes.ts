/** Byte helpers that every program of the network shares. All byte values are `Uint8Array`. */
import { decodeHex, encodeHex } from '#hex';

const encoder = new TextEncoder();

/** The random source gives no more at one call. */
const RANDOM_MAX = 65536;

export const bytesToHex = (bytes: Uint8Array): string => encodeHex(bytes);

/** Lenient, as peers read hex: an odd last digit is ignored, and a bad pair gives a wrong byte, not an error. */
export const hexToBytes = (hex: string): Uint8Array => decodeHex(hex);

/** For texts that only we have written: anything but whole pairs of hex digits is an error. */
export function hexToBytesStrict(hex: string): Uint8Array {
  if (hex.length % 2 !== 0 || /[^0-9a-f]/i.test(hex)) throw new SyntaxError('not a hex text');
  return hexToBytes(hex);
}

/** 32 bytes as the network writes them: a public key or a hash, and every id made of one. */
export const isHex64 = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

/** Joins any number of arrays; `concatBytes` takes only as many as a call has arguments. */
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

/** Room for short texts, whatever letters they have. */
const short = new Uint8Array(768);

/** Short texts are written into an array that is there already: a new one costs several times as much. */
export function utf8(text: string): Uint8Array {
  if (text.length * 3 > short.length) return encoder.encode(text);
  return short.slice(0, encoder.encodeInto(text, short).written);
}

/** Compares in a time that depends on the lengths only. */
export function bytesEqual(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false;
  let difference = 0;
  for (let i = 0; i < a.length; i++) difference |= (a[i] ?? 0) ^ (b[i] ?? 0);
  return difference === 0;
}

export const textEqual = (a: string, b: string): boolean => bytesEqual(utf8(a), utf8(b));
