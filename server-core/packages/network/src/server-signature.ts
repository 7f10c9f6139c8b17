/**
 * The signature that a homeserver puts under what it asks of other homeservers, and of the nodes that store for it. What
 * counts stands in the path, the query or the body: nothing beside them, such as a header, changes what is asked.
 */
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { canonicalBytes } from '@tarvesk/crypto/canonical-json';
import { ed25519Sign, ed25519Verify, sha256 } from '@tarvesk/crypto/primitives';

const FED_SIG_V = 'tarvesk-fed-v1';
/** The audience of what a homeserver asks of whatever node keeps its chunks. */
export const DRIVE_TARGET = 'tarvesk-drive';
/** Stands in place of the body's hash when the body is bytes. */
const BYTES = '-';

type Fields = Readonly<Record<string, unknown>>;

/** The member `_fsig` of a signed body. */
export interface FedSignature {
  /** The signing server's domain. */
  o: string;
  ts: number;
  /** Makes two signatures of one body differ. */
  n: string;
  s: string;
}

/** All of them are posts. */
export interface ServerRequest {
  /** With its query, as it is sent. */
  readonly path: string;
  /** None for bytes, whose hash belongs in the query. Whose things it is about stands in `owner`. */
  readonly body?: Fields | undefined;
}

interface Signer {
  readonly origin: string;
  /** The receiver's domain, or `DRIVE_TARGET`. */
  readonly audience: string;
  readonly privateKey: Uint8Array;
  readonly now: number;
}

interface Receiver {
  /** All names under which it can be asked. */
  readonly audiences: readonly string[];
  /** How far the signature's time may be from `now`. */
  readonly windowMs: number;
  readonly now: number;
}

/** Nothing of it is proven until `isBy` has said yes. */
export interface OpenedRequest {
  readonly origin: string;
  readonly signedAt: number;
  readonly signature: string;
  isBy(key: string): boolean;
}

/** Throws a `RangeError` for a body nested deeper than any honest one. */
export const fedHash = (body: unknown): string => bytesToHex(sha256(canonicalBytes(body)));

const messageOf = (path: string, hash: string, audience: string, { o, ts, n }: Omit<FedSignature, 's'>) =>
  utf8([FED_SIG_V, o, audience, path, ts, n, hash].join('|'));

const hashOf = ({ body }: ServerRequest): string => (body ? fedHash(body) : BYTES);

export function signRequest(
  request: ServerRequest,
  { origin, audience, privateKey, now }: Signer,
): FedSignature {
  // The runtime makes these ids many at a time; all but their middle is random.
  const id = crypto.randomUUID();
  const head = { o: origin, ts: now, n: id.slice(0, 8) + id.slice(-8) };
  const message = messageOf(request.path, hashOf(request), audience, head);
  return { ...head, s: bytesToHex(ed25519Sign(privateKey, message)) };
}

/** How it travels beside bytes. */
export const signatureText = ({ o, ts, n, s }: FedSignature): string => [o, ts, n, s].join(';');

function readSignature(claim: unknown): FedSignature | null {
  const [o, ts, n, s, ...rest] =
    typeof claim === 'string' ? claim.split(';') : ['o', 'ts', 'n', 's'].map((name) => Object(claim)[name]);
  const isWhole =
    /^[a-z0-9.-]+(?::\d+)?$/i.test(o) && /^[0-9a-f]{8,64}$/.test(n) && /^[0-9a-f]{128}$/.test(s);
  if (!isWhole || [o, n, s].some((text) => typeof text !== 'string') || rest.length > 0) return null;
  return { o: o.toLowerCase(), ts: Number(ts), n, s };
}

/** `claim` is the body's `_fsig`, or the text that came beside bytes. The body is hashed only once a key is at hand. */
export function openRequest(
  claim: unknown,
  request: ServerRequest,
  { audiences, windowMs, now }: Receiver,
): OpenedRequest | 'malformed' | 'expired' {
  const read = readSignature(claim);
  if (!read) return 'malformed';
  if (!(Math.abs(now - read.ts) <= windowMs)) return 'expired';
  const signature = hexToBytes(read.s);
  let hash: string | undefined;
  return {
    origin: read.o,
    signedAt: read.ts,
    signature: read.s,
    isBy(key) {
      hash ??= hashOf(request);
      const bodyHash = hash;
      return audiences.some((audience) =>
        ed25519Verify(hexToBytes(key), messageOf(request.path, bodyHash, audience, read), signature),
      );
    },
  };
}
