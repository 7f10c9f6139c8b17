/** The command by which an operator gets a lost homeserver back: `npm run restore -- [--ask example.net] [handle or snapshot]`. */
import { parseArgs } from 'node:util';
import { errorMessage } from '@tarvesk/platform';
import { restore } from './backups/restore.ts';
import { loadConfig } from './config/index.ts';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { ask: { type: 'string', multiple: true, default: [] } },
});

try {
  await restore({
    cfg: loadConfig(),
    key: (process.env.BACKUP_KEY ?? '').trim().toLowerCase(),
    source: positionals[0] ?? '',
    ask: values.ask,
    log: console.log,
  });
  console.log('готово, сервер можно запускать');
} catch (error) {
  console.error(errorMessage(error));
  process.exitCode = 1;
}
