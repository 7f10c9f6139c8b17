/** Reads members of outside JSON (replies, frames, decrypted objects) as the type the caller needs, or as nothing. */
export type Json = Record<string, unknown>;

export const isRecord = (value: unknown): value is Json =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The object itself, or an empty one. */
export const record = (value: unknown): Json => (isRecord(value) ? value : {});
export const textOr = <T>(value: unknown, fallback: T): string | T =>
  typeof value === 'string' ? value : fallback;
/** The text, or null when it is empty or none. */
export const nonEmpty = (value: unknown): string | null => textOr(value, '') || null;
export const cutOr = <T>(value: unknown, max: number, fallback: T): string | T =>
  typeof value === 'string' ? value.slice(0, max) : fallback;
export const numberOr = <T>(value: unknown, fallback: T): number | T =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback;
export const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const texts = (value: unknown): string[] =>
  list(value).filter((entry): entry is string => typeof entry === 'string');

export function parseRecord(text: string): Json {
  try {
    return record(JSON.parse(text));
  } catch {
    return {};
  }
}

/** What to show or test of a caught error. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
