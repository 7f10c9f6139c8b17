/** Statements that are written with their values, and the parts from which longer ones are put together. */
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
 * Whatever is inserted is a value, unless it is a part itself. A limit is written `${limit} + 0`: SQLite would plan the
 * statement anew on every call when the value stood alone.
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

/** A text of this program, such as a list of columns. */
export const raw = (text: string): Sql => new Sql(text, []);
