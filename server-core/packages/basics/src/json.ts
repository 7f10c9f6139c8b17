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

/** The longest that homeservers take. Ids are saved wherever something is noted of what they name. */
export const MAX_ID = 512;

/** An id as somebody else wrote it, or null. */
export function idIn(value: unknown): string | null {
  const id = nonEmpty(value);
  return id && id.length <= MAX_ID ? id : null;
}

/** Names in letters of other alphabets take time that grows with the square of their length: 500 kB five seconds. */
export const MAX_ADDRESS = 2048;

/** An address as somebody else wrote it, before anything parses it; empty for what is none. */
export function addressIn(value: unknown): string {
  const text = textOr(value, '');
  return text.length > MAX_ADDRESS ? '' : text;
}

/** What is cut is written anew: a mere part of a text keeps the whole of it in memory for as long as it is held. */
export function cutOr<T>(value: unknown, max: number, fallback: T): string | T {
  if (typeof value !== 'string') return fallback;
  return value.length > max ? JSON.parse(JSON.stringify(value.slice(0, max))) : value;
}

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

/** Whatever is walked through once more, such as a stored message, must not use up the stack. */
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

/** Far more names and items than an honest message has: to go on with a million takes an app ten seconds. */
const MAX_SEALED_PARTS = 20_000;

/** What somebody has sealed: no homeserver could look at it before. Fails on what a host could not store again. */
export function parseSealed(text: string, isOwn = false): unknown {
  if (isNestedDeeper(text, MAX_DEPTH, isOwn ? undefined : MAX_SEALED_PARTS))
    throw new RangeError('слишком сложное сообщение');
  return parsePrintable(text);
}

/** Undefined for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return parsePrintable(text);
  } catch {
    return undefined;
  }
}
