/** Caches records that nearly every request reads and that rarely change. */
import type { StoreCore } from './core.ts';

const CHANGES = ['INSERT', 'UPDATE', 'DELETE'] as const;

interface Read<Key extends readonly string[], Found> {
  /** The name for an SQL function. Triggers call it when a table changes. */
  readonly name: string;
  readonly tables: readonly string[];
  /** The most that is remembered, in records or as `sizeOf` counts. The oldest goes first. */
  readonly max: number;
  readonly sizeOf?: (found: Found) => number;
  readonly read: (...key: Key) => Found | null;
}

/** Remembers what `read` has found until one of the tables changes. */
export function remembering<Key extends readonly string[], Found>(
  { database: { db } }: StoreCore,
  { name, tables, max, sizeOf = () => 1, read }: Read<Key, Found>,
): (...key: Key) => Found | null {
  const known = new Map<string, Found>();
  let total = 0;
  let isChanging = false;

  const settle = () => {
    isChanging = false;
  };
  db.function(name, () => {
    known.clear();
    total = 0;
    if (!isChanging) queueMicrotask(settle);
    isChanging = true;
    return null;
  });
  for (const table of tables)
    for (const change of CHANGES)
      db.exec(
        `CREATE TEMP TRIGGER ${name}_${table}_${change} AFTER ${change} ON main.${table} BEGIN SELECT ${name}(); END`,
      );

  return (...key) => {
    const text = key.join(' ');
    const held = known.get(text);
    if (held !== undefined) return held;
    const found = read(...key);
    // While a transaction changes the table, nothing is cached: the change may still be undone.
    if (found === null || isChanging) return found;
    known.set(text, found);
    total += sizeOf(found);
    for (const [oldest, entry] of known) {
      if (total <= max) break;
      known.delete(oldest);
      total -= sizeOf(entry);
    }
    return found;
  };
}
