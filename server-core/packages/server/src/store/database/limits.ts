/** How much one read may return, in rows and in bytes. */
import type { Row } from '@tarvesk/platform';
import type { StoreCore } from './core.ts';
import type { Sql } from './sql.ts';

/** The most bytes in one page. Nobody else is served while it is read, and clients ask for the next one anyway. */
export const PAGE_BYTES = 2 * 1024 * 1024;

export const bytesOf = (text: unknown): number => Buffer.byteLength(String(text ?? ''));

/** The page size that a client asks for, at least 1 and at most `max`. Without a number it is `usual`. */
export const pageSize = (wanted: unknown, usual: number, max: number): number => {
  const size = Number(wanted);
  return size ? Math.min(max, Math.max(1, Math.floor(size))) : usual;
};

/** Reads rows until they have `maxBytes` together. The first row is always read, however large. */
export function readWithin<Item>(
  core: StoreCore,
  { text, values }: Sql,
  maxBytes: number,
  sizeOf: (row: Row) => number,
  toItem: (row: Row) => Item,
): Item[] {
  return core._noting(() => {
    const statement = core._p(text);
    // Reading row by row takes several times as long. It only pays when large rows are to be left unread.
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
