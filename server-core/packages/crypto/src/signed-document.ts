/** Documents that the network's maintainers sign: releases, and addresses. */
import { hexToBytesStrict, utf8 } from './bytes.ts';
import { canonicalJsonWithout } from './canonical-json.ts';
import { ed25519Verify } from './primitives.ts';

/** Whether one of the keys (hex) has signed the document. Never fails, whatever the document is. */
export function verifyDoc(doc: unknown, pubs: string | readonly string[]): boolean {
  if (typeof doc !== 'object' || doc === null || !('sig' in doc) || typeof doc.sig !== 'string') return false;
  const { sig } = doc;
  return [pubs].flat().some((pub) => {
    try {
      const text = utf8(canonicalJsonWithout(doc, 'sig'));
      return ed25519Verify(hexToBytesStrict(pub), text, hexToBytesStrict(sig));
    } catch {
      return false;
    }
  });
}
