/** Reads JSON from outside (requests, replies, frames, stored texts) as the type the caller needs, or as nothing. */
export type Fields = Record<string, unknown>;

export const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The value itself if it is an object, else an empty one. */
export const fieldsOf = (value: unknown): Fields => (isFields(value) ? value : {});

/**
 * Turns a value into a text. Objects and missing values give an empty one, since an object from outside may throw when
 * it is turned into a text.
 */
export const asText = (value: unknown): string => (typeof value === 'object' ? '' : String(value ?? ''));

export const textOr = <T>(value: unknown, fallback: T): string | T =>
  typeof value === 'string' ? value : fallback;

/** The value if it is a text that isn't empty, else null. */
export const nonEmpty = (value: unknown): string | null => textOr(value, '') || null;

/** The longest id that homeservers take. Each id is stored in many places. */
export const MAX_ID = 512;

/** Reads an id from outside; null for anything else. */
export function idIn(value: unknown): string | null {
  const id = nonEmpty(value);
  return id && id.length <= MAX_ID ? id : null;
}

/** The longest web address that is parsed. One of 500 kB in another alphabet would take five seconds. */
export const MAX_ADDRESS = 2048;

/** Reads a web address from outside, before it is parsed. Empty when there is none, or when it is too long. */
export function addressIn(value: unknown): string {
  const text = textOr(value, '');
  return text.length > MAX_ADDRESS ? '' : text;
}

/** Cuts a text to `max` characters. The result is a copy, since a mere part of a text keeps the whole one in memory. */
export function cutOr<T>(value: unknown, max: number, fallback: T): string | T {
  if (typeof value !== 'string') return fallback;
  return value.length > max ? JSON.parse(JSON.stringify(value.slice(0, max))) : value;
}

/**
 * Reads a number. One above the largest safe integer doesn't count: adding 1 to it changes nothing, so a loop that counts on
 * from there never ends.
 */
export const numberOr = <T>(value: unknown, fallback: T): number | T =>
  typeof value === 'number' && Math.abs(value) <= Number.MAX_SAFE_INTEGER ? value : fallback;

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The texts of a list that aren't empty. Anything but a list has none. */
export const textsOf = (list: unknown, max = Number.POSITIVE_INFINITY): string[] =>
  listOf(list)
    .filter((item): item is string => typeof item === 'string' && item !== '')
    .slice(0, max);

/** Members that make an object from outside throw when it is turned into a text or a number. */
const UNPRINTABLE: readonly string[] = ['toString', 'valueOf'];

/** Like `JSON.parse`, but leaves out members that would make an object throw when it is turned into a text. */
export function parsePrintable(text: string): unknown {
  // Names of members may be written with escapes, which a plain search doesn't find.
  const mayHoldOne = text.includes('\\u00') || UNPRINTABLE.some((name) => text.includes(`"${name}"`));
  return mayHoldOne
    ? JSON.parse(text, (name, value) => (UNPRINTABLE.includes(name) ? undefined : value))
    : JSON.parse(text);
}

/** The most levels of lists and objects inside each other. Functions that walk through a deeper value use up the stack. */
export const MAX_DEPTH = 100;

/** Whether lists and objects stand more than `depth` levels inside each other, or hold more than `commas` together. */
export function isNestedDeeper(json: string, depth: number, commas = Number.POSITIVE_INFINITY): boolean {
  let level = 0;
  let found = 0;
  for (let at = 0; at < json.length; at++) {
    switch (json[at]) {
      case '"':
        at++;
        while (at < json.length && json[at] !== '"') at += json[at] === '\\' ? 2 : 1;
        break;
      case '[':
      case '{':
        if (++level > depth) return true;
        break;
      case ']':
      case '}':
        level--;
        break;
      case ',':
        if (++found > commas) return true;
    }
  }
  return false;
}

/**
 * The most names and items in a sealed message, far more than an honest one has. An app would work for ten seconds on a
 * million.
 */
const MAX_SEALED_PARTS = 20_000;

/**
 * Parses an opened message, which no homeserver could check before. Throws when it is so deep or large that an app can't
 * handle it.
 */
export function parseSealed(text: string, isOwn = false): unknown {
  if (isNestedDeeper(text, MAX_DEPTH, isOwn ? undefined : MAX_SEALED_PARTS))
    throw new RangeError('слишком сложное сообщение');
  return parsePrintable(text);
}

/** Parses JSON; undefined for any other text. */
export function parseJson(text: string): unknown {
  try {
    return parsePrintable(text);
  } catch {
    return undefined;
  }
}
