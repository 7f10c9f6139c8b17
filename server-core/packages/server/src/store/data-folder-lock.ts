/** Keeps a second server process away from a data folder that is in use. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { AppError } from '@tarvesk/platform';

/**
 * Takes the folder for this process and gives what releases it. Keep that function for as long as the server runs:
 * once nothing holds it, the lock is collected with it. A killed process leaves no lock behind.
 */
export function lockDataFolder(folder: string): () => void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lock = new DatabaseSync(join(folder, '.lock'));
  try {
    lock.exec('PRAGMA busy_timeout = 0; BEGIN EXCLUSIVE');
  } catch (cause) {
    lock.close();
    throw new AppError(`Папка данных ${folder} занята другим процессом сервера`, {
      code: 'data-folder-in-use',
      cause,
    });
  }
  return () => {
    if (lock.isOpen) lock.close();
  };
}
