/** What rows of one kind hold, in one table: each column with how it is read. The type of the records follows from it. */
import type { Row, SQLOutputValue } from '@tarvesk/platform';
import { raw } from './sql.ts';

type Columns = Record<string, (stored: SQLOutputValue | undefined) => unknown>;

/** Gives what reads a row; its `names` are the columns that a query has to ask for. */
export function reading<Kind extends Columns>(columns: Kind) {
  const all = Object.entries(columns);
  const read = (row: Row) => {
    // Every message passes here, and `Object.fromEntries` takes a third longer.
    const record: Record<string, unknown> = {};
    for (const [name, value] of all) record[name] = value(row[name]);
    return record as { readonly [Name in keyof Kind]: ReturnType<Kind[Name]> };
  };
  return Object.assign(read, { names: raw(Object.keys(columns).join(', ')) });
}
