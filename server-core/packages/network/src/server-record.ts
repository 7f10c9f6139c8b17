/** How a homeserver describes itself to the others, signed with its own key. */
import { isShortRecord, isSignedText, signText } from './signature.ts';

export interface ServerRecord {
  domain: string;
  /** Public keys as hex: for signatures, and for sealing what is sent to the server. */
  keys: { ed: string; x: string };
  /** Whatever the server wrote there; `webEndpoint` says whether it can be asked. */
  endpoints: readonly unknown[];
  addedAt: number;
  sig: string;
}

export interface ServerKeys {
  edPriv: Uint8Array;
  edPubHex: string;
  xPubHex: string;
}

/** The members in the order in which they are signed and written; those of `keys` stay as they came. */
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

/** Whether it can be read as a record, whoever wrote it. */
export function isServerRecord(value: unknown): value is ServerRecord {
  if (!isShortRecord(value)) return false;
  const { domain, keys, endpoints, addedAt, sig } = value as Partial<Record<keyof ServerRecord, unknown>>;
  if (typeof domain !== 'string' || !Array.isArray(endpoints) || typeof addedAt !== 'number') return false;
  return typeof sig === 'string' && isKeys(keys);
}

/** Says that the record's maker holds the key it names, and nothing more. Never fails. */
export const verifyServerRecord = (value: unknown): value is ServerRecord =>
  isServerRecord(value) && isSignedText(value.keys.ed, value.sig, signedText(value));

const isKeys = (value: unknown): value is ServerRecord['keys'] =>
  typeof value === 'object' &&
  value !== null &&
  'ed' in value &&
  'x' in value &&
  typeof value.ed === 'string' &&
  typeof value.x === 'string';
