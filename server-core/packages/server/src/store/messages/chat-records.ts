/** Reads what is kept for each direct chat of a user, a few hundred at a time: there may be very many. */
import type { Row } from '@tarvesk/platform';
import type { StoreCore } from '../database/core.ts';
import { raw, type Sql } from '../database/sql.ts';

const ROWS_A_STEP = 500;

type Reader<Item> = ((row: Row) => Item) & { readonly names: Sql };

export function* chatRecords<Item extends { readonly peer: string }>(
  core: StoreCore,
  table: 'dm_retention' | 'purge_marks',
  userId: string,
  toItem: Reader<Item>,
): Generator<Item> {
  for (let last: Item | undefined, after = ''; ; after = last.peer) {
    const some: Item[] = core._all`SELECT ${toItem.names} FROM ${raw(table)}
      WHERE userId = ${userId} AND peer > ${after} ORDER BY peer LIMIT ${ROWS_A_STEP}`.map(toItem);
    yield* some;
    last = some.at(-1);
    if (!last) return;
  }
}
