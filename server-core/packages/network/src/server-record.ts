/** A homeserver's description of itself, signed with its own key. */
import { isShortRecord, isSignedText, signText } from './signature.ts';

export interface ServerRecord {
  domain: string;
  /** Public keys as hex: `ed` checks the homeserver's signatures, and `x` seals what is sent to it. */
  keys: { ed: string; x: string };
  /**
   * The homeserver's addresses, unchecked: it may write anything here. `webEndpoint` says whether an address can be
   * used.
   */
  endpoints: readonly unknown[];
  addedAt: number;
  sig: string;
}

export interface ServerKeys {
  edPriv: Uint8Array;
  edPubHex: string;
  xPubHex: string;
}

/**
 * The text that the signature covers: the record's fields in this order. Those of `keys` stay in the order in which
 * they came.
 */
const signedText = ({ domain, keys, endpoints, addedAt }: Omit<ServerRecord, 'sig'>): string =>
  JSON.stringify({ domain, keys, endpoints, addedAt });

export function makeServerRecord(
  { edPriv, edPubHex, xPubHex }: ServerKeys,
  domain: string,
  endpoints: readonly string[],
  addedAt = Date.now(),
): ServerRecord {
  const record = { domain, keys: { ed: edPubHex, x: xPubHex }, endpoints: [...endpoints], addedAt };
  return { ...record, sig: signText(edPriv, signedText(record)) };
}

/** Checks the types of a record, not its signature. */
export function isServerRecord(value: unknown): value is ServerRecord {
  if (!isShortRecord(value)) return false;
  const { domain, keys, endpoints, addedAt, sig } = value as Partial<Record<keyof ServerRecord, unknown>>;
  if (typeof domain !== 'string' || !Array.isArray(endpoints) || typeof addedAt !== 'number') return false;
  return typeof sig === 'string' && isKeys(keys);
}

/** Whether the record is signed with the key that it names. That proves nothing about its domain. Never throws. */
export const verifyServerRecord = (value: unknown): value is ServerRecord =>
  isServerRecord(value) && isSignedText(value.keys.ed, value.sig, signedText(value));

const isKeys = (value: unknown): value is ServerRecord['keys'] =>
  typeof value === 'object' &&
  value !== null &&
  'ed' in value &&
  'x' in value &&
  typeof value.ed === 'string' &&
  typeof value.x === 'string';
