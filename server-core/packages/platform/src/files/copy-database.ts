/** Copies a database that may be in use, without holding up what else waits for the same disk. */
import { closeSync, fdatasyncSync, openSync, rmSync } from 'node:fs';
import { AppError } from '@tarvesk/basics';
import { loadEngine, openSqlite } from './sqlite.ts';

const PIECE_PAGES = 256;
const PATIENCE_MS = 10_000;

/** The `application_id` of a copy: whoever goes on with it in place of the original has to know. */
export const COPY_MARK = 1;

/**
 * Replaces what stands at `to`, and refuses a damaged database. Each piece is on the disk before the next one is read:
 * left to the end, they would all stand before the next message. `copied` hears of every piece.
 */
export async function copyDatabase(from: string, to: string, copied: () => void = () => {}): Promise<void> {
  rmSync(to, { force: true });
  const source = openSqlite(from, { readOnly: true, timeout: PATIENCE_MS });
  const file = openSync(to, 'w', 0o600);
  try {
    // One view of the database, checked and then copied: without it each change would begin the copy anew.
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
    // One file, with no log beside it.
    copy.exec('PRAGMA journal_mode = DELETE');
    copy.close();
  } finally {
    closeSync(file);
    source.close();
  }
}
