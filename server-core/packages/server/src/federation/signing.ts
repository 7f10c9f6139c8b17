/** The signature under every request between homeservers, and under statements meant for one of them. */
import { bytesToHex, hexToBytes, randomHex, utf8 } from '@tarvesk/crypto/bytes';
import { canonicalJson } from '@tarvesk/crypto/canonical-json';
import { ed25519Sign, ed25519Verify, sha256 } from '@tarvesk/crypto/primitives';
import type { ServerIdentity } from '../identity.ts';
import type { Federation } from './types.ts';

const FED_SIG_V = 'tarvesk-fed-v1';
/** Stands in place of the body's hash when the body is bytes. */
export const NO_BODY_HASH = '-';

interface FedSignature {
  /** The signing server's domain. */
  o: string;
  ts: number;
  /** Makes two signatures of one body differ. */
  n: string;
  s: string;
}

/** Throws a `RangeError` for a body nested deeper than any honest one. */
export const fedHash = (body: unknown): string => bytesToHex(sha256(utf8(canonicalJson(body))));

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

interface SigningNeeds {
  /** The served domain that signs for the user or room named by `as` or the body. */
  actingDomain: (body: Readonly<Record<string, unknown>>, as?: string) => string;
  identity: Pick<ServerIdentity, 'edPriv'>;
  now: () => number;
}

export function createSigning({
  actingDomain,
  identity,
  now,
}: SigningNeeds): Pick<Federation, 'signFed' | 'signFedHeader'> {
  function sign(origin: string, target: string, path: string, hash: string): FedSignature {
    const [ts, nonce] = [now(), randomHex(8)];
    // People write domains in capitals too; the receiver knows its own in lower case.
    const message = fedMsg(origin, target.toLowerCase(), path, ts, nonce, hash);
    return { o: origin, ts, n: nonce, s: bytesToHex(ed25519Sign(identity.edPriv, message)) };
  }

  return {
    signFed(target, path, body = {}, as) {
      const { _fsig, ...unsigned } = body as Record<string, unknown>;
      const origin = actingDomain(unsigned, as);
      return { ...unsigned, _fsig: sign(origin, target, path, fedHash(unsigned)) };
    },
    signFedHeader(target, pathWithQuery, as) {
      const { o, ts, n, s } = sign(actingDomain({}, as), target, pathWithQuery, NO_BODY_HASH);
      return [o, ts, n, s].join(';');
    },
  };
}
