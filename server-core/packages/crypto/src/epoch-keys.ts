/** Seals messages with epoch keys. They need no session and no order, only a long-lived key and the message id. */
import { bytesToHex, hexToBytes, randomBytes, randomHex, utf8 } from './bytes.ts';
import { aeadOpen, aeadSeal, hkdf, sha256 } from './primitives.ts';

export interface EpochKey {
  id: string;
  key: string;
  /** Milliseconds since 1970. */
  createdAt: number;
  activeAt: number;
}

export interface EkPayload {
  nonce: string;
  ct: string;
}

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

export const ekNewKey = (): Pick<EpochKey, 'id' | 'key'> => ({ id: randomHex(8), key: randomHex(32) });

/** The id of the key that a peer gets. To compute the id costs far less than to derive the key. */
export const ekIdFor = (id: string, to: string): string =>
  bytesToHex(sha256(utf8(`${id}|${to}`)).subarray(0, 16));

/** Derives the key that one peer gets. Neither the epoch key nor another peer's key can be computed from it. */
export const ekDeriveFor = ({ id, key, createdAt, activeAt }: EpochKey, to: string): EpochKey => ({
  id: ekIdFor(id, to),
  key: bytesToHex(hkdf(hexToBytes(key), utf8(`tarvesk/ek/to:${to}`), 'tarvesk/ek/peer-v2', 32)),
  createdAt,
  activeAt,
});

const ekMsgKey = (keyHex: string, msgId: string): Uint8Array =>
  hkdf(hexToBytes(keyHex), utf8(msgId), 'tarvesk/ek/msg', 32);

export function ekEncrypt(keyHex: string, msgId: string, aad: string, plaintext: string): EkPayload {
  const nonce = randomBytes(12);
  const ct = aeadSeal(ekMsgKey(keyHex, msgId), nonce, utf8(plaintext), utf8(aad));
  return { nonce: bytesToHex(nonce), ct: bytesToHex(ct) };
}

export const ekDecrypt = (keyHex: string, msgId: string, aad: string, { nonce, ct }: EkPayload): string =>
  decoder.decode(aeadOpen(ekMsgKey(keyHex, msgId), hexToBytes(nonce), hexToBytes(ct), utf8(aad)));
