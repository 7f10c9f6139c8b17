/** Opens the rows of a page in their order. Without pauses a long page would hold up the host's screen. */
import { nextTurn } from '@tarvesk/crypto';
import type { Fields } from '@tarvesk/wire';

const ROWS_PER_TURN = 50;

export async function openPage<Opened>(
  rows: readonly Fields[],
  open: (row: Fields) => Promise<Opened>,
): Promise<Opened[]> {
  const opened: Opened[] = [];
  for (const row of rows) {
    opened.push(await open(row));
    if (opened.length % ROWS_PER_TURN === 0) await nextTurn();
  }
  return opened;
}
