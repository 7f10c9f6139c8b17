/** Signatures as the network's JSON carries them: keys and signatures as hex. */
import { bytesToHex, hexToBytesStrict, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Sign, ed25519Verify } from '@tarvesk/crypto/primitives';

export const signText = (privateKey: Uint8Array, text: string): string =>
  bytesToHex(ed25519Sign(privateKey, utf8(text)));

/** False also for keys and signatures that are none. */
export function isSignedText(publicHex: string, sigHex: string, text: string): boolean {
  try {
    return ed25519Verify(hexToBytesStrict(publicHex), utf8(text), hexToBytesStrict(sigHex));
  } catch {
    return false;
  }
}

/** Twice what an honest record has. Fifty thousand of the longest must leave a small machine room for its work. */
const MAX_RECORD = 1024;

/** What may be a node's or server's record of itself: whoever knows the network keeps those of all. */
export function isShortRecord(value: unknown): value is object {
  try {
    return typeof value === 'object' && value !== null && JSON.stringify(value).length <= MAX_RECORD;
  } catch {
    // Nested too deeply to be written.
    return false;
  }
}
