/** Seals and opens objects with a room's key: posts, comments and the names of sections. */
import { decryptBlob, encryptBlob } from '@tarvesk/crypto';
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { type Fields, isFields, parseSealed } from '@tarvesk/wire';

/** A room's key, and its epoch, by which readers look the key up. */
export interface RoomKey {
  readonly epoch: number;
  readonly hex: string;
}

export interface SealedObject {
  readonly epoch: number;
  readonly ct: string;
  readonly nonce: string;
}

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

export function sealObject(object: object, { epoch, hex }: RoomKey): SealedObject {
  const { nonce, ciphertext } = encryptBlob(utf8(JSON.stringify(object)), hexToBytes(hex));
  return { epoch, ct: bytesToHex(ciphertext), nonce: bytesToHex(nonce) };
}

/** Opens a sealed object. Null when the key does not fit, or when the text is no object. */
export function openObject(key: string, nonce: string, ct: string): Fields | null {
  try {
    const opened = decryptBlob(hexToBytes(key), hexToBytes(nonce), hexToBytes(ct));
    const object: unknown = parseSealed(decoder.decode(opened));
    return isFields(object) ? object : null;
  } catch {
    return null;
  }
}
