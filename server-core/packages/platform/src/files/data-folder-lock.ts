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
    // Errors that don't come from the folder keep their message, such as that of a missing database engine.
    if (!(cause instanceof Error && ('errcode' in cause || 'syscall' in cause))) throw cause;
    const text = `Папка данных ${folder} недоступна: она и всё в ней должны принадлежать пользователю, от имени которого работает программа`;
    throw new AppError(`${text} (${errorMessage(cause)})`, { cause });
  }
}

/**
 * Locks the folder for this process. Keep the returned function, which unlocks it, or a garbage collection ends the
 * lock. Processes with `shared` may use the folder together. Another `name` locks only a part of it.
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
