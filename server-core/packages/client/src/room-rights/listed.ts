/** Reads lists and maps that come from outside. */
export const listed = (list: readonly string[] | null | undefined, id: string | null | undefined): boolean =>
  Boolean(id) && Array.isArray(list) && list.includes(id);

/**
 * The entry of a map whose keys come from outside. A key such as "constructor" must not find what every object
 * inherits.
 */
export const entryOf = <T>(map: Record<string, T> | null | undefined, key: string): T | undefined =>
  map && Object.hasOwn(map, key) ? map[key] : undefined;
