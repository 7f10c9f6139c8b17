/**
 * Describes the rows of a table by their columns, each with the function that reads it. The type of the records follows
 * from that.
 */
import type { Row, SQLOutputValue } from '@tarvesk/platform';
import { raw } from './sql.ts';

type Columns = Record<string, (stored: SQLOutputValue | undefined) => unknown>;

/** Gives a function that reads a row. Its `names` are the columns for the query. */
export function reading<Kind extends Columns>(columns: Kind) {
  const all = Object.entries(columns);
  const read = (row: Row) => {
    // A loop, since this runs for every message: `Object.fromEntries` takes a third longer.
    const record: Record<string, unknown> = {};
    for (const [name, value] of all) record[name] = value(row[name]);
    return record as { readonly [Name in keyof Kind]: ReturnType<Kind[Name]> };
  };
  return Object.assign(read, { names: raw(Object.keys(columns).join(', ')) });
}
