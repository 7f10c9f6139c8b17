/** Maps whose keys come from outside: "__proto__" and "constructor" are ordinary keys in them. */
type Entries<T> = Readonly<Record<string, T>> | undefined;

/** Gives a copy of the map in which `key` has that value; undefined leaves it out. */
export function withEntry<T>(map: Entries<T>, key: string, value: NoInfer<T> | undefined): Record<string, T> {
  const others = Object.entries(map ?? {}).filter(([name]) => name !== key);
  return Object.fromEntries(value === undefined ? others : [...others, [key, value]]);
}
