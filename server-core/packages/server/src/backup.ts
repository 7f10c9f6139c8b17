/** The command that copies a whole homeserver every day, while it runs. */
import { saveCopy } from './backups/own-copy.ts';
import { loadConfig } from './config/index.ts';
import { runCommand } from './runtime/command.ts';

const HELP = `
npm run backup ДИСК

Копирует базу, ключи и файлы сервера на другой диск, в папку с сегодняшней датой, и удаляет копии старше недели.
Сервер при этом может работать. Такую копию возвращает npm run restore ПАПКА.

  TARVESK_CONFIG   файл настроек сервера

Подробнее: docs/operators.md
`;

await runCommand(HELP, {}, async (_, [disk]) => {
  if (!disk) throw new Error('укажите, где подключён диск для копий');
  await saveCopy(loadConfig(), disk);
});
