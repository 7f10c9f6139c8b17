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
