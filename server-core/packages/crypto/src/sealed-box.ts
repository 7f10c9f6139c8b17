/** Seals a JSON value from one identity key to another. The recipient must know the sender to open it. */
import { bytesToHex, concatBytes, hexToBytes, randomBytes, utf8 } from './bytes.ts';
import { newDhPair } from './identity/dh-pair.ts';
import { aeadOpen, aeadSeal, hkdf, x25519Shared } from './primitives.ts';

export interface EkBox {
  eph: string;
  nonce: string;
  ct: string;
}

const decoder = new TextDecoder();

/**
 * The key of a box. `publicKeys` are the ephemeral one, the sender's and the recipient's, in this order on both sides.
 */
const boxKey = (agreements: [Uint8Array, Uint8Array], publicKeys: [Uint8Array, Uint8Array, Uint8Array]) =>
  hkdf(concatBytes(...agreements), concatBytes(...publicKeys), 'tarvesk/ek/seal', 32);

/** Seals a value to a peer. His identity key must come from a bundle for which `hasSignedIdentity` holds. */
export function ekSeal(
  senderIkPriv: Uint8Array,
  senderIkPub: Uint8Array,
  recipientIkPubHex: string,
  value: unknown,
): EkBox {
  const recipient = hexToBytes(recipientIkPubHex);
  const ephemeral = newDhPair();
  const key = boxKey(
    [x25519Shared(ephemeral.priv, recipient), x25519Shared(senderIkPriv, recipient)],
    [ephemeral.pub, senderIkPub, recipient],
  );
  const nonce = randomBytes(12);
  const ct = aeadSeal(key, nonce, utf8(JSON.stringify(value)));
  return { eph: bytesToHex(ephemeral.pub), nonce: bytesToHex(nonce), ct: bytesToHex(ct) };
}

export function ekOpen(
  recipientIkPriv: Uint8Array,
  recipientIkPub: Uint8Array,
  senderIkPubHex: string,
  box: EkBox,
): unknown {
  const sender = hexToBytes(senderIkPubHex);
  const ephemeral = hexToBytes(box.eph);
  const key = boxKey(
    [x25519Shared(recipientIkPriv, ephemeral), x25519Shared(recipientIkPriv, sender)],
    [ephemeral, sender, recipientIkPub],
  );
  return JSON.parse(decoder.decode(aeadOpen(key, hexToBytes(box.nonce), hexToBytes(box.ct))));
}
