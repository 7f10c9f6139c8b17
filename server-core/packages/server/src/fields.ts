/** Reading JSON that clients, other homeservers or older versions wrote. */
export type Fields = Record<string, unknown>;

export const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Anything but an object reads as one without fields. */
export const fieldsOf = (value: unknown): Fields => (isFields(value) ? value : {});

/** What is absent, or no plain value, counts as empty: to turn an object into a text may fail. */
export const asText = (value: unknown): string => (typeof value === 'object' ? '' : String(value ?? ''));

/** The texts of a list; anything else counts as an empty one. */
export const textsOf = (list: unknown, max = Number.POSITIVE_INFINITY): string[] =>
  Array.isArray(list)
    ? list.filter((item): item is string => typeof item === 'string' && item !== '').slice(0, max)
    : [];

/** Undefined for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
