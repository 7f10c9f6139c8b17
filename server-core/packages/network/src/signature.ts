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
