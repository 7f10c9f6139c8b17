/** Keeps a second process away from a data folder that is in use. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { AppError, errorMessage } from '@tarvesk/basics';
import { openSqlite } from './sqlite.ts';

const SQLITE_BUSY = 5;

function openLock(folder: string, name: string): DatabaseSync {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return openSqlite(join(folder, name));
  } catch (cause) {
    // Without the engine no folder helps.
    if (!(cause instanceof Error && ('errcode' in cause || 'syscall' in cause))) throw cause;
    const text = `Папка данных ${folder} недоступна: она и всё в ней должны принадлежать пользователю, от имени которого работает программа`;
    throw new AppError(`${text} (${errorMessage(cause)})`, { cause });
  }
}

/**
 * Takes the folder for this process and gives what releases it. Keep that function for as long as the program runs:
 * once nothing holds it, the lock is collected with it. A killed process leaves no lock behind. Programs whose
 * database is in memory may share a folder with each other. `name` is another lock of the same folder, for a part of it.
 */
export function lockDataFolder(folder: string, shared = false, name = '.lock'): () => void {
  const lock = openLock(folder, name);
  try {
    // Without a journal file the lock needs no room on the disk.
    lock.exec('PRAGMA journal_mode = MEMORY');
    lock.exec(shared ? 'BEGIN; SELECT * FROM sqlite_schema' : 'BEGIN EXCLUSIVE');
  } catch (cause) {
    lock.close();
    const inUse = cause instanceof Error && 'errcode' in cause && cause.errcode === SQLITE_BUSY;
    if (!inUse) throw new AppError(`Папка данных ${folder}: ${errorMessage(cause)}`, { cause });
    throw new AppError(`Папка данных ${folder} занята другим процессом`, {
      code: 'DATA_FOLDER_IN_USE',
      cause,
    });
  }
  return () => {
    if (lock.isOpen) lock.close();
  };
}
