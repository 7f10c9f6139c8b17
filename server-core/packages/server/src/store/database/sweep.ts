/** Deleting what is past its time from a whole table, a bounded part of its rows at each step. */
import type { SQLInputValue } from '@tarvesk/platform';
import { num, type StoreCore } from './core.ts';
import { raw } from './sql.ts';

const ROWS_A_STEP = 200;

/** Gives the number of rows that each step deleted; between two steps everything else may run. */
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
