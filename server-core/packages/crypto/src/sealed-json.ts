/** A JSON value sealed under a 32-byte key, as one text. */
import { bytesToHex, hexToBytes, randomBytes, utf8 } from './bytes.ts';
import { aeadOpen, aeadSeal } from './primitives.ts';

/** The nonce and the sealed JSON text, both in hex, with a full stop between them. */
export type SealedJson = string;

const decoder = new TextDecoder();

export function sealJSON(key: Uint8Array, value: unknown): SealedJson {
  const nonce = randomBytes(12);
  return `${bytesToHex(nonce)}.${bytesToHex(aeadSeal(key, nonce, utf8(JSON.stringify(value))))}`;
}

export function openJSON(key: Uint8Array, text: SealedJson): unknown {
  const [nonce, sealed] = text.split('.', 2);
  if (nonce === undefined || sealed === undefined) throw new Error('sealed JSON: no ciphertext');
  return JSON.parse(decoder.decode(aeadOpen(key, hexToBytes(nonce), hexToBytes(sealed))));
}
