/** Reads JSON from outside (requests, replies, frames, stored texts) as the type the caller needs, or as nothing. */
export type Fields = Record<string, unknown>;

export const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Anything but an object reads as one without fields. */
export const fieldsOf = (value: unknown): Fields => (isFields(value) ? value : {});

/** What is absent, or no plain value, counts as empty: to turn an object into a text may fail. */
export const asText = (value: unknown): string => (typeof value === 'object' ? '' : String(value ?? ''));

export const textOr = <T>(value: unknown, fallback: T): string | T =>
  typeof value === 'string' ? value : fallback;

/** The text, or null when it is empty or none. */
export const nonEmpty = (value: unknown): string | null => textOr(value, '') || null;

export const cutOr = <T>(value: unknown, max: number, fallback: T): string | T =>
  typeof value === 'string' ? value.slice(0, max) : fallback;

/** A larger one is no number either: the next is equal to it, and whoever counts on from there never ends. */
export const numberOr = <T>(value: unknown, fallback: T): number | T =>
  typeof value === 'number' && Math.abs(value) <= Number.MAX_SAFE_INTEGER ? value : fallback;

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The non-empty texts of a list; anything else counts as an empty one. */
export const textsOf = (list: unknown, max = Number.POSITIVE_INFINITY): string[] =>
  listOf(list)
    .filter((item): item is string => typeof item === 'string' && item !== '')
    .slice(0, max);

/** An object with such a member of its own can't be turned into a text or a number: whoever tries fails. */
const UNPRINTABLE: readonly string[] = ['toString', 'valueOf'];

/** Like `JSON.parse`, but without the members that would make whoever handles the value fail. */
export function parsePrintable(text: string): unknown {
  // Letters may be written as escapes.
  const mayHoldOne = text.includes('\\u00') || UNPRINTABLE.some((name) => text.includes(`"${name}"`));
  return mayHoldOne
    ? JSON.parse(text, (name, value) => (UNPRINTABLE.includes(name) ? undefined : value))
    : JSON.parse(text);
}

/** Undefined for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return parsePrintable(text);
  } catch {
    return undefined;
  }
}
