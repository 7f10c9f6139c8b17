/** What is too much in a saved collection goes, the oldest first. */
export function keepNewest(collection: Map<string, unknown> | Set<string>, max: number): void {
  for (const oldest of collection.keys()) {
    if (collection.size <= max) break;
    collection.delete(oldest);
  }
}

/** Writes an entry of a saved map as its youngest. */
export function setNewest<T>(map: Map<string, T>, key: string, value: T, max: number): void {
  map.delete(key);
  map.set(key, value);
  keepNewest(map, max);
}

/** No entry takes more than this part of the room: one that somebody made too long takes nobody's place. */
const LONGEST = 1 / 8;

/** The youngest entries that `room` characters hold. */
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
