/** The command by which an operator gets a lost homeserver back. */
import { restore } from './backups/restore.ts';
import { loadConfig } from './config/index.ts';
import { runCommand } from './runtime/command.ts';

const HELP = `
npm run restore -- [--ask ДОМЕН] [КОПИЯ]

Возвращает базу и ключи сервера. КОПИЯ — файл из папки backups, папка копии от npm run backup (с файлами) или
строка, которую команда назвала раньше; без неё берётся последняя копия с Tarvesk-Drive.

  --ask ДОМЕН      у какого сервера спросить о копиях (у тех, что в resolver)
  BACKUP_KEY       ключ копий, для копии с Tarvesk-Drive
  TARVESK_CONFIG   файл настроек сервера

Подробнее: docs/operators.md
`;

await runCommand(HELP, { ask: { type: 'string', multiple: true } }, async ({ ask = [] }, [source = '']) => {
  await restore({
    cfg: loadConfig(),
    key: (process.env.BACKUP_KEY ?? '').trim().toLowerCase(),
    source,
    ask,
    log: console.log,
  });
  console.log('готово, сервер можно запускать');
});
