/** Canonical JSON text: the one form over which the network's servers sign and hash objects. */
const ARRAY_INDEX = /^(?:0|[1-9]\d{0,9})$/;
const MAX_INDEX = 2 ** 32 - 2;
const MAX_DEPTH = 500;

const isIndex = (name: string): boolean => ARRAY_INDEX.test(name) && Number(name) <= MAX_INDEX;

/** Array-index names come first in numeric order, since peers re-order members by rebuilding objects. */
function compareNames(a: string, b: string): number {
  const [indexA, indexB] = [isIndex(a), isIndex(b)];
  if (indexA && indexB) return Number(a) - Number(b);
  if (indexA !== indexB) return indexA ? -1 : 1;
  return a < b ? -1 : a > b ? 1 : 0;
}

function write(value: unknown, depth: number): string | undefined {
  if (value === null || typeof value !== 'object') return JSON.stringify(value);
  if (depth > MAX_DEPTH) throw new RangeError('canonical JSON: nested too deeply');
  if (Array.isArray(value)) return `[${value.map((item) => write(item, depth + 1) ?? 'null').join(',')}]`;
  const members: string[] = [];
  for (const name of Object.keys(value).sort(compareNames)) {
    const text = write((value as Record<string, unknown>)[name], depth + 1);
    if (text !== undefined) members.push(`${JSON.stringify(name)}:${text}`);
  }
  return `{${members.join(',')}}`;
}

/** Throws a `RangeError` for a value nested deeper than any honest document. */
export const canonicalJson = (value: unknown): string => write(value, 0) ?? 'null';

/** The same text without one top-level member: a signature never covers itself. */
export function canonicalJsonWithout(value: object, member: string): string {
  return canonicalJson(Object.fromEntries(Object.entries(value).filter(([name]) => name !== member)));
}
