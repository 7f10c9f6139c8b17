/** Signatures of posts and comments. Everybody in a room has its key, so only a signature proves the author. */
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Sign, ed25519Verify, sha256 } from '@tarvesk/crypto/primitives';
import { type Fields, fieldsOf, textOr } from '@tarvesk/wire';
import type { AuthorKey } from '../../types/state.ts';

/** The text that the account's OpenPGP key signs to certify an author key. */
export const certifiedText = (userId: string, pub: string): Uint8Array =>
  utf8(`tarvesk/author-key|v1|${userId}|${pub}`);

/**
 * The text that an author signs. `epoch` is that of the key that seals the object, also in a closed section. The
 * members are hashed in the order in which they came, so a verifier must not sort them.
 */
export function gkSigMsg(roomId: string, epoch: number, object: Fields): Uint8Array {
  const { s: _, ...signed } = object;
  const hash = bytesToHex(sha256(utf8(JSON.stringify(signed))));
  const { msgId, from } = signed;
  return utf8(['tarvesk/gk', 'v1', roomId, epoch, msgId || '', from || '', hash].join('|'));
}

export function signObject(
  roomId: string,
  epoch: number,
  inner: object,
  author: AuthorKey & { from: string },
): Fields {
  const { from, pub, cert, priv } = author;
  const object = { ...inner, from, a: { pub, cert } };
  return { ...object, s: bytesToHex(ed25519Sign(hexToBytes(priv), gkSigMsg(roomId, epoch, object))) };
}

export function isSignedBy(pub: string, roomId: string, epoch: number, object: Fields): boolean {
  try {
    const signature = hexToBytes(textOr(object.s, ''));
    return ed25519Verify(hexToBytes(pub), gkSigMsg(roomId, epoch, object), signature);
  } catch {
    // A malformed key or signature counts as a wrong one.
    return false;
  }
}

/** The author key that an object names; null when it names none. */
export function authorOf(object: Fields): { pub: string; cert: string } | null {
  const { pub, cert } = fieldsOf(object.a);
  return typeof pub === 'string' && typeof cert === 'string' ? { pub, cert } : null;
}
