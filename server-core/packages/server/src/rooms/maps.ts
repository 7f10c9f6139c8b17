/** Maps whose keys come from outside. Even "__proto__" and "constructor" are ordinary keys in them. */
type Entries<T> = Readonly<Record<string, T>> | undefined;

/** A copy of the map with `value` under `key`. Without a value the key is left out. */
export function withEntry<T>(map: Entries<T>, key: string, value: NoInfer<T> | undefined): Record<string, T> {
  const others = Object.entries(map ?? {}).filter(([name]) => name !== key);
  return Object.fromEntries(value === undefined ? others : [...others, [key, value]]);
}
