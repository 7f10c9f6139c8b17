/** `npm run registry`: the group registry as a program of its own. */
import { resolve } from 'node:path';
import { portSetting, runProgram } from '@tarvesk/service';
import { startRegistry } from './index.ts';

const HELP = `
Реестр публичных групп: серверы Tarvesk публикуют в нём свои открытые группы и каналы, а их пользователи ищут по названию.

  REGISTRY_PORT            порт (8830); снаружи его закрывает прокси с TLS
  REGISTRY_DB              файл базы (data/registry.sqlite)
  REGISTRY_NO_WELLKNOWN=1  не спрашивать у доменов их ключ (для сети без интернета)

Подробнее: docs/registry.md
`;

await runProgram({
  name: 'registry',
  help: HELP,
  portSetting: 'REGISTRY_PORT',
  async start() {
    const { REGISTRY_DB, REGISTRY_NO_WELLKNOWN } = process.env;
    const dbPath = resolve(REGISTRY_DB || 'data/registry.sqlite');
    const log = (line: string) => console.log(`[registry] ${line}`);
    const registry = await startRegistry({
      port: portSetting('REGISTRY_PORT', 8830),
      dbPath,
      wellKnownCheck: REGISTRY_NO_WELLKNOWN !== '1',
      log,
    });
    log(`Реестр публичных групп Tarvesk слушает :${registry.port} · БД: ${dbPath}`);
    log('API: GET /api/search?q=…  POST /api/publish  POST /api/unpublish  GET /api/stats');
    return registry;
  },
});
