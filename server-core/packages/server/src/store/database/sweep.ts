/** Deletes expired rows from a whole table, a few hundred rows at a time. */
import type { SQLInputValue } from '@tarvesk/platform';
import { num, type StoreCore } from './core.ts';
import { raw } from './sql.ts';

const ROWS_A_STEP = 200;

/** Gives the number of deleted rows after each step. Between two steps other requests are served. */
export function* sweep(
  core: StoreCore,
  table: string,
  condition: string,
  ...values: SQLInputValue[]
): Generator<number> {
  for (let from = 0; ; ) {
    const { top } =
      core._get`SELECT max(rowid) AS top FROM (SELECT rowid FROM ${raw(table)} WHERE rowid > ${from}
        ORDER BY rowid LIMIT ${ROWS_A_STEP})` ?? {};
    if (top == null) return;
    const removal = core._p(`DELETE FROM ${table} WHERE rowid > ? AND rowid <= ? AND (${condition})`);
    yield num(removal.run(from, top, ...values).changes);
    from = num(top);
  }
}
