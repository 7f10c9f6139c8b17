/** Canonical JSON text: the one form over which the network's servers sign and hash objects. */
import { concatBytes, utf8 } from './bytes.ts';

const MAX_DEPTH = 500;

/**
 * The value with the members of every object in canonical order: by UTF-16 code units, but array indexes first in
 * numeric order, which is where the runtime itself puts them.
 */
function ordered(value: unknown, depth: number, without?: string): unknown {
  if (value === null || typeof value !== 'object') return value;
  if (depth > MAX_DEPTH) throw new RangeError('canonical JSON: nested too deeply');
  if (Array.isArray(value)) return value.map((item) => ordered(item, depth + 1));
  const source = value as Record<string, unknown>;
  const target: Record<string, unknown> = {};
  for (const name of Object.keys(source).sort()) {
    if (name === without) continue;
    const member = ordered(source[name], depth + 1);
    // An assignment to `__proto__` would set the object's prototype, and the member would be missing in the text.
    if (name === '__proto__') Object.defineProperty(target, name, { value: member, enumerable: true });
    else target[name] = member;
  }
  return target;
}

/** The canonical JSON text of a value. Throws a `RangeError` when it is nested deeper than any honest document. */
export const canonicalJson = (value: unknown): string => JSON.stringify(ordered(value, 0)) ?? 'null';

/** The bytes of values that stand in thousands of documents, such as a long post that goes to many servers. */
const sharedBytes = new WeakMap<object, Uint8Array>();

/** Writes a value once for all documents that have it as a member, and gives its length. It must not change later. */
export function shareCanonicalBytes(value: object): number {
  const bytes = sharedBytes.get(value) ?? utf8(canonicalJson(value));
  sharedBytes.set(value, bytes);
  return bytes.length;
}

/**
 * The canonical JSON text as bytes. Members that `shareCanonicalBytes` has written are copied, and not written again.
 */
export const canonicalBytes = (value: unknown): Uint8Array => bytesOf(value, canonicalJson);

/** JSON text as bytes, for documents that are neither signed nor hashed: their members need no order. */
export const jsonBytes = (value: object): Uint8Array => bytesOf(value, JSON.stringify);

function bytesOf(value: unknown, write: (value: unknown) => string): Uint8Array {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return utf8(write(value));
  const shared = new Map<string, Uint8Array>();
  for (const [name, member] of Object.entries(value)) {
    const bytes = typeof member === 'object' && member !== null && sharedBytes.get(member);
    if (bytes) shared.set(name, bytes);
  }
  if (shared.size === 0) return utf8(write(value));
  const members = Object.entries(value).map(([name, member]) => [name, shared.has(name) ? null : member]);
  const parts: Uint8Array[] = [];
  for (const [name, member] of Object.entries(ordered(Object.fromEntries(members), 0) as object)) {
    const text = JSON.stringify(member);
    if (text === undefined) continue;
    parts.push(
      utf8(`${parts.length > 0 ? ',' : '{'}${JSON.stringify(name)}:`),
      shared.get(name) ?? utf8(text),
    );
  }
  return concatBytes(...parts, utf8('}'));
}

/** The canonical JSON text without one top-level member: a signature never covers itself. */
export const canonicalJsonWithout = (value: object, member: string): string =>
  JSON.stringify(ordered(value, 0, member));
