/** SQL statements written as templates, with their values in place. */
import type { SQLInputValue } from '@tarvesk/platform';

export class Sql {
  readonly text: string;
  readonly values: readonly SQLInputValue[];

  constructor(text: string, values: readonly SQLInputValue[]) {
    this.text = text;
    this.values = values;
  }
}

export type Inserted = SQLInputValue | Sql;

export const isValue = (one: Inserted): one is SQLInputValue => !(one instanceof Sql);

/**
 * Puts a statement together. Inserted values are bound and never become part of its text; only `Sql` parts do. A limit
 * is written `${limit} + 0`: for a bound value alone SQLite would plan the statement anew each time.
 */
export function sql(parts: TemplateStringsArray, ...inserted: readonly Inserted[]): Sql {
  let text = parts[0] ?? '';
  const values: SQLInputValue[] = [];
  for (const [index, one] of inserted.entries()) {
    const part = isValue(one) ? { text: '?', values: [one] } : one;
    text += part.text + parts[index + 1];
    values.push(...part.values);
  }
  return new Sql(text, values);
}

/** A fixed text of this program, such as a list of columns, as a part of a statement. */
export const raw = (text: string): Sql => new Sql(text, []);
