/** Reads lists and maps that come from outside. */
export const listed = (list: readonly string[] | null | undefined, id: string | null | undefined): boolean =>
  Boolean(id) && Array.isArray(list) && list.includes(id);

/** The entry of a map. Its keys come from outside, and "constructor" must not find what objects inherit. */
export const entryOf = <T>(map: Record<string, T> | null | undefined, key: string): T | undefined =>
  map && Object.hasOwn(map, key) ? map[key] : undefined;
