/** Canonical JSON text: the one form over which the network's servers sign and hash objects. */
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
    // Assigned, this one name would set the prototype and leave the text.
    if (name === '__proto__') Object.defineProperty(target, name, { value: member, enumerable: true });
    else target[name] = member;
  }
  return target;
}

/** Throws a `RangeError` for a value nested deeper than any honest document. */
export const canonicalJson = (value: unknown): string => JSON.stringify(ordered(value, 0)) ?? 'null';

/** The same text without one top-level member: a signature never covers itself. */
export const canonicalJsonWithout = (value: object, member: string): string =>
  JSON.stringify(ordered(value, 0, member));
