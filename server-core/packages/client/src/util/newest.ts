/** Removes the oldest entries of a collection until no more than `max` are left. */
export function keepNewest(collection: Map<string, unknown> | Set<string>, max: number): void {
  for (const oldest of collection.keys()) {
    if (collection.size <= max) break;
    collection.delete(oldest);
  }
}

/** Sets an entry of a map, and counts it as the newest. */
export function setNewest<T>(map: Map<string, T>, key: string, value: T, max: number): void {
  map.delete(key);
  map.set(key, value);
  keepNewest(map, max);
}

/** An entry that takes a larger part of the space than this is left out, else it would push out many others. */
const LONGEST = 1 / 8;

/** The newest entries that together have no more than `room` characters as JSON. */
export function newestWithin<T>(map: ReadonlyMap<string, T>, room: number): Record<string, T> {
  let left = room;
  const fits = (entry: [string, T]): boolean => {
    const { length } = JSON.stringify(entry);
    if (length > Math.min(left, room * LONGEST)) return false;
    left -= length;
    return true;
  };
  return Object.fromEntries([...map].reverse().filter(fits).reverse());
}
