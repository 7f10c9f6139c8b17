/** Copies a database that may be in use, and lets messages use the disk in between. */
import { closeSync, fdatasyncSync, openSync, rmSync } from 'node:fs';
import { AppError } from '@tarvesk/basics';
import { loadEngine, openSqlite } from './sqlite.ts';

const PIECE_PAGES = 256;
const PATIENCE_MS = 10_000;

/** Marks a copy in its `application_id`: a homeserver that starts with one must know that it was set back. */
export const COPY_MARK = 1;

/**
 * Replaces the file `to`, and refuses to copy a damaged database. Each piece is synced to the disk before the next one
 * is read: one long sync at the end would delay the next message. `copied` is called after every piece.
 */
export async function copyDatabase(from: string, to: string, copied: () => void = () => {}): Promise<void> {
  rmSync(to, { force: true });
  const source = openSqlite(from, { readOnly: true, timeout: PATIENCE_MS });
  const file = openSync(to, 'w', 0o600);
  try {
    // The transaction keeps one view of the database. Without it every change would begin the copy anew.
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
