/** The signature that a homeserver puts under what it asks of other homeservers, and of the nodes that store for it. */
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { canonicalBytes } from '@tarvesk/crypto/canonical-json';
import { ed25519Sign, ed25519Verify, sha256 } from '@tarvesk/crypto/primitives';

const FED_SIG_V = 'tarvesk-fed-v1';
/** Stands in the place of a receiver's domain when a homeserver speaks to whatever node keeps its chunks. */
export const DRIVE_TARGET = 'tarvesk-drive';

/** The member `_fsig` of a signed body. */
export interface FedSignature {
  /** The signing server's domain. */
  o: string;
  ts: number;
  /** Makes two signatures of one body differ. */
  n: string;
  s: string;
}

/** Throws a `RangeError` for a body nested deeper than any honest one. */
export const fedHash = (body: unknown): string => bytesToHex(sha256(canonicalBytes(body)));

export const fedMsg = (
  origin: string,
  target: string,
  path: string,
  ts: number,
  nonce: string,
  hash: string,
): Uint8Array => utf8([FED_SIG_V, origin, target, path, ts, nonce, hash].join('|'));

export const isSignature = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{128}$/.test(value);

export const fedSigOk = (signature: unknown, message: Uint8Array, key: string): boolean =>
  isSignature(signature) && ed25519Verify(hexToBytes(key), message, hexToBytes(signature));

export const fedSign = (privateKey: Uint8Array, message: Uint8Array): string =>
  bytesToHex(ed25519Sign(privateKey, message));
