/** Opens what was sealed with a room's key. */
import { decryptBlob } from '@tarvesk/crypto';
import { hexToBytes } from '@tarvesk/crypto/bytes';
import { type Fields, isFields } from '@tarvesk/wire';

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** Null when the key does not fit, or what it opens is no object. */
export function openObject(key: string, nonce: string, ct: string): Fields | null {
  try {
    const opened = decryptBlob(hexToBytes(key), hexToBytes(nonce), hexToBytes(ct));
    const object: unknown = JSON.parse(decoder.decode(opened));
    return isFields(object) ? object : null;
  } catch {
    return null;
  }
}
