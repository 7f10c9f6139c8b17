/** Tells of every change to a table, whichever operation makes it, so that what was read from it can be remembered. */
import type { StoreCore } from './core.ts';

const CHANGES = ['INSERT', 'UPDATE', 'DELETE'] as const;

/** `name` is that of an SQL function; the triggers live as long as the connection. */
export function watchChanges(
  core: StoreCore,
  name: string,
  tables: readonly string[],
  changed: () => void,
): void {
  core.database.db.function(name, () => {
    changed();
    return null;
  });
  for (const table of tables) {
    for (const change of CHANGES) {
      core.database.db.exec(
        `CREATE TEMP TRIGGER ${name}_${table}_${change} AFTER ${change} ON main.${table} BEGIN SELECT ${name}(); END`,
      );
    }
  }
}
