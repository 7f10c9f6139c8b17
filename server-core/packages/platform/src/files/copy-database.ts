/** Copies a database that may be in use, in small pieces, so that new messages don't wait long for the disk. */
import { closeSync, fdatasyncSync, openSync, rmSync } from 'node:fs';
import { AppError } from '@tarvesk/basics';
import { loadEngine, openSqlite } from './sqlite.ts';

const PIECE_PAGES = 256;
const PATIENCE_MS = 10_000;

/**
 * Stands in the `application_id` of each copy. By this a homeserver notices that it starts with a restored database.
 */
export const COPY_MARK = 1;

/**
 * Copies the database `from` into a new file `to`, and throws when it is damaged. Each piece is synced at once: one
 * long sync at the end would delay new messages. `copied` is called after each piece.
 */
export async function copyDatabase(from: string, to: string, copied: () => void = () => {}): Promise<void> {
  rmSync(to, { force: true });
  const source = openSqlite(from, { readOnly: true, timeout: PATIENCE_MS });
  const file = openSync(to, 'w', 0o600);
  try {
    // The transaction keeps the state of this moment. Without it, every change to the database would begin the copy
    // anew.
    source.exec('BEGIN');
    const [found] = Object.values(source.prepare('PRAGMA quick_check(1)').get() ?? {});
    if (found !== 'ok') throw new AppError(`база данных повреждена: ${found}`);
    await loadEngine().backup(source, to, {
      rate: PIECE_PAGES,
      progress() {
        fdatasyncSync(file);
        copied();
      },
    });
    const copy = openSqlite(to);
    copy.exec(`PRAGMA application_id = ${COPY_MARK}`);
    // The copy becomes a single file, without a log beside it.
    copy.exec('PRAGMA journal_mode = DELETE');
    copy.close();
  } finally {
    closeSync(file);
    source.close();
  }
}
