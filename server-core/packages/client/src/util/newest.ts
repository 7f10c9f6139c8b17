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
