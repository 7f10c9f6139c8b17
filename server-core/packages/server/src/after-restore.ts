/** The command that an operator runs once on a restored data folder, before the server starts on it. */
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorMessage, lockDataFolder } from '@tarvesk/platform';
import { renumberAfterRestore, Store } from './store/index.ts';

const [path] = process.argv.slice(2);

try {
  if (!path || !existsSync(path)) throw new Error(`нет базы ${path ?? '(укажите путь к store.sqlite)'}`);
  const unlock = lockDataFolder(dirname(path));
  const store = new Store(path);
  renumberAfterRestore(store);
  store.close();
  unlock();
  console.log(`${path}: новые сообщения получат номера выше всех прежних, сервер можно запускать`);
} catch (error) {
  console.error(errorMessage(error));
  process.exitCode = 1;
}
