/** How much one read may return: numbers of rows, and bytes where single rows can be large. */
import type { Row } from '@tarvesk/platform';
import type { StoreCore } from './core.ts';
import type { Sql } from './sql.ts';

/** Read in one piece, while everybody else waits, whatever its number of rows: whoever asked goes on while there is more. */
export const PAGE_BYTES = 2 * 1024 * 1024;

export const bytesOf = (text: unknown): number => Buffer.byteLength(String(text ?? ''));

/** 0, absent or no number gives the usual size; anything else is held within 1 and `max`. */
export const pageSize = (wanted: unknown, usual: number, max: number): number => {
  const size = Number(wanted);
  return size ? Math.min(max, Math.max(1, Math.floor(size))) : usual;
};

/** Reads rows until their sizes reach `maxBytes`; the first row always comes through. */
export function readWithin<Item>(
  core: StoreCore,
  { text, values }: Sql,
  maxBytes: number,
  sizeOf: (row: Row) => number,
  toItem: (row: Row) => Item,
): Item[] {
  return core._noting(() => {
    const statement = core._p(text);
    // Row by row costs several times as much, and pays only where the rest must stay unread.
    if (maxBytes === Infinity) return statement.all(...values).map(toItem);
    const items: Item[] = [];
    let bytes = 0;
    for (const row of statement.iterate(...values)) {
      bytes += sizeOf(row);
      if (items.length && bytes > maxBytes) break;
      items.push(toItem(row));
    }
    return items;
  });
}
