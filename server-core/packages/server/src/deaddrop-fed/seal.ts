/** Seals a request to another homeserver for the way through strangers' nodes, and pads it to hide its length. */
import { concatBytes, hexToBytesStrict, randomBytes, utf8 } from '@tarvesk/crypto/bytes';
import { aeadOpen, aeadSeal, hkdf, x25519Pair, x25519Shared } from '@tarvesk/crypto/primitives';
import { padTo, unpad } from '@tarvesk/network';
import { parseOutsideJson } from '@tarvesk/platform';
import { type Fields, fieldsOf, isFields } from '@tarvesk/wire';

export interface DeaddropPacket {
  /** The route at the receiving homeserver. */
  path: string;
  /** The body of the request, as the sender signed it. */
  body: Fields;
  /** The sender's primary domain. */
  from: string;
}

const SALT = utf8('tarvesk/deaddrop/fed/v1');
const KEY_BYTES = 32;
const NONCE_END = KEY_BYTES + 12;
/**
 * Paths that a packet may name. They contain nothing that a URL parser would change, so the request reaches exactly the
 * path that was checked.
 */
const ROUTE = /^\/_tarvesk\/federation\/v1\/[a-z0-9/-]+$/;

const boxKey = (privateKey: Uint8Array, publicKey: Uint8Array): Uint8Array =>
  hkdf(x25519Shared(privateKey, publicKey), SALT, '', KEY_BYTES);

/** Seals a text for the recipient's key. The same text sealed twice gives different bytes. */
function seal(recipientX: string, plaintext: Uint8Array): Uint8Array {
  const recipient = hexToBytesStrict(recipientX);
  const { privateKey, publicKey } = x25519Pair();
  const nonce = randomBytes(NONCE_END - KEY_BYTES);
  return concatBytes(publicKey, nonce, aeadSeal(boxKey(privateKey, recipient), nonce, plaintext));
}

/** Opens a sealed text. Throws when it was not sealed for this key. */
function open(ownX: Uint8Array, blob: Uint8Array): Uint8Array {
  if (blob.length < NONCE_END) throw new Error('short');
  const key = boxKey(ownX, blob.subarray(0, KEY_BYTES));
  return aeadOpen(key, blob.subarray(KEY_BYTES, NONCE_END), blob.subarray(NONCE_END));
}

export const sealPacket = (recipientX: string, { path, body, from }: DeaddropPacket): Uint8Array =>
  seal(recipientX, padTo(JSON.stringify({ path, body, from })));

/** Opens a packet. Null when it is malformed: everybody can write into a mailbox. */
export function openPacket(ownX: Uint8Array, blob: Uint8Array): DeaddropPacket | null {
  try {
    const text = unpad(open(ownX, blob));
    const json = Buffer.from(text.buffer, text.byteOffset, text.length);
    const { path, body, from } = fieldsOf(parseOutsideJson(json, 'too large'));
    if (typeof path !== 'string' || !ROUTE.test(path)) return null;
    // A packet needs a signature. Only older homeservers send requests without one, and those come directly.
    if (!isFields(body) || !isFields(body._fsig)) return null;
    return { path, body, from: typeof from === 'string' ? from : '' };
  } catch {
    return null;
  }
}
