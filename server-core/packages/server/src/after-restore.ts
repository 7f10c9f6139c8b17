/** The command that an operator runs once on a restored data folder, before the server starts on it. */
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { lockDataFolder } from '@tarvesk/platform';
import { runCommand } from './runtime/command.ts';
import { assertWholeCopy, prepareRestored, Store } from './store/index.ts';

const HELP = `
npm run after-restore БАЗА

Готовит к запуску базу, которую вернули без npm run restore, например с образом машины: новые сообщения получат
номера выше всех прежних.
БАЗА — путь к store.sqlite; сервер на ней не должен работать.

Подробнее: docs/operators.md
`;

await runCommand(HELP, {}, (_, [path]) => {
  if (!path || !existsSync(path)) throw new Error(`нет базы ${path ?? '(укажите путь к store.sqlite)'}`);
  const unlock = lockDataFolder(dirname(path));
  assertWholeCopy(path);
  const store = new Store(path);
  prepareRestored(store);
  store.close();
  unlock();
  console.log(`${path}: новые сообщения получат номера выше всех прежних, сервер можно запускать`);
});
