/** Signatures as the network's JSON carries them: keys and signatures as hex. */
import { bytesToHex, hexToBytesStrict, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Sign, ed25519Verify } from '@tarvesk/crypto/primitives';

export const signText = (privateKey: Uint8Array, text: string): string =>
  bytesToHex(ed25519Sign(privateKey, utf8(text)));

/** Whether a key has signed the text. False also when the key or the signature is not valid hex. */
export function isSignedText(publicHex: string, sigHex: string, text: string): boolean {
  try {
    return ed25519Verify(hexToBytesStrict(publicHex), utf8(text), hexToBytesStrict(sigHex));
  } catch {
    return false;
  }
}

/**
 * The longest record, twice the length of an ordinary one. Fifty thousand of them must fit into a small machine's
 * memory.
 */
const MAX_RECORD = 1024;

/**
 * Whether a value is short enough for the record of a node or homeserver. Every node keeps the records of all others.
 */
export function isShortRecord(value: unknown): value is object {
  try {
    return typeof value === 'object' && value !== null && JSON.stringify(value).length <= MAX_RECORD;
  } catch {
    // A value that is nested too deeply can't be written as JSON.
    return false;
  }
}
