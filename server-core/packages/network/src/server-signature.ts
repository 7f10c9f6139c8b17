/**
 * Signatures of homeservers on their requests to other homeservers and to nodes. They cover path, query and body.
 * Whatever a request asks for must stand there, since anybody on the way could change a header.
 */
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { canonicalBytes } from '@tarvesk/crypto/canonical-json';
import { ed25519Sign, ed25519Verify, sha256 } from '@tarvesk/crypto/primitives';

const FED_SIG_V = 'tarvesk-fed-v1';
/** Replaces the receiver's domain in a request to the distributed drive, since any of its nodes may hold the chunk. */
export const DRIVE_TARGET = 'tarvesk-drive';
/** Stands in place of the body's hash when the body is raw bytes and not JSON. */
const BYTES = '-';

type Fields = Readonly<Record<string, unknown>>;

/** A homeserver's signature, as it stands in the field `_fsig` of a JSON body. */
export interface FedSignature {
  /** The domain of the homeserver that signs. */
  o: string;
  ts: number;
  /** A random text, so that a request that is sent twice has two different signatures. */
  n: string;
  s: string;
}

/** A request from one homeserver to another, or to a node. The method is always POST. */
export interface ServerRequest {
  /** Path and query, as they are sent. */
  readonly path: string;
  /** The JSON body. Absent when raw bytes are sent: the query holds their hash. */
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
  /** All names that a sender may use for the receiver: its domains, or `DRIVE_TARGET`. */
  readonly audiences: readonly string[];
  /** How many milliseconds before or after `now` the signature may be dated. */
  readonly windowMs: number;
  readonly now: number;
}

/** A signed request whose signature is not checked yet. `isBy` says whether it was made with a certain key. */
export interface OpenedRequest {
  readonly origin: string;
  readonly signedAt: number;
  readonly signature: string;
  isBy(key: string): boolean;
}

/** The hash of a body, by which it is signed. Throws a `RangeError` for a body that is nested too deeply. */
export const fedHash = (body: unknown): string => bytesToHex(sha256(canonicalBytes(body)));

const messageOf = (path: string, hash: string, audience: string, { o, ts, n }: Omit<FedSignature, 's'>) =>
  utf8([FED_SIG_V, o, audience, path, ts, n, hash].join('|'));

const hashOf = ({ body }: ServerRequest): string => (body ? fedHash(body) : BYTES);

export function signRequest(
  request: ServerRequest,
  { origin, audience, privateKey, now }: Signer,
): FedSignature {
  // A random UUID is the cheapest source of random digits. Its first eight and last eight are all random.
  const id = crypto.randomUUID();
  const head = { o: origin, ts: now, n: id.slice(0, 8) + id.slice(-8) };
  const message = messageOf(request.path, hashOf(request), audience, head);
  return { ...head, s: bytesToHex(ed25519Sign(privateKey, message)) };
}

/** The signature as the text of a header, for requests whose body is raw bytes. */
export const signatureText = ({ o, ts, n, s }: FedSignature): string => [o, ts, n, s].join(';');

function readSignature(claim: unknown): FedSignature | null {
  const [o, ts, n, s, ...rest] =
    typeof claim === 'string' ? claim.split(';') : ['o', 'ts', 'n', 's'].map((name) => Object(claim)[name]);
  const isWhole =
    /^[a-z0-9.-]+(?::\d+)?$/i.test(o) && /^[0-9a-f]{8,64}$/.test(n) && /^[0-9a-f]{128}$/.test(s);
  if (!isWhole || [o, n, s].some((text) => typeof text !== 'string') || rest.length > 0) return null;
  return { o: o.toLowerCase(), ts: Number(ts), n, s };
}

/**
 * Reads a signed request. `claim` is the field `_fsig` of its JSON body or, for raw bytes, the text of a header.
 * Hashing a long body takes time, so that is done only when `isBy` is called.
 */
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
