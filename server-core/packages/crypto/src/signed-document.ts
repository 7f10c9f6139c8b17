/** Documents that the network's maintainers sign: releases, and addresses. */
import { bytesToHex, hexToBytesStrict, utf8 } from './bytes.ts';
import { canonicalJsonWithout } from './canonical-json.ts';
import { ed25519Sign, ed25519Verify } from './primitives.ts';

/** The text that is signed: all members but the signature, in canonical order. */
export const canonicalDoc = (doc: object): string => canonicalJsonWithout(doc, 'sig');

/** Signs a document, for the maintainers' tools. Throws when the key is not 64 hex digits. */
export function signDoc<Doc extends object>(doc: Doc, privateKeyHex: string): Doc & { sig: string } {
  const key = hexToBytesStrict(privateKeyHex);
  if (key.length !== 32) throw new RangeError('a private key has 64 hex digits');
  return { ...doc, sig: bytesToHex(ed25519Sign(key, utf8(canonicalDoc(doc)))) };
}

/** Whether one of the keys (hex) has signed the document. Never fails, whatever the document is. */
export function verifyDoc(doc: unknown, pubs: string | readonly string[]): boolean {
  if (typeof doc !== 'object' || doc === null || !('sig' in doc) || typeof doc.sig !== 'string') return false;
  const { sig } = doc;
  return [pubs].flat().some((pub) => {
    try {
      const text = utf8(canonicalDoc(doc));
      return ed25519Verify(hexToBytesStrict(pub), text, hexToBytesStrict(sig));
    } catch {
      return false;
    }
  });
}
