/** `npm run botapi`: the bot API as a program of its own, beside any homeserver. */
import { mkdirSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { portSetting, runProgram } from '@tarvesk/service';
import { startBotApi } from './index.ts';

const HELP = `
Bot API: программы на любом языке пишут и читают сообщения как боты вашего сервера, по обычному HTTP.
Отдельно нужен только там, где homeserver не запускает его сам.

  BOTAPI_ADMIN_TOKEN  секрет администратора (обязателен)
  BOTAPI_DOMAIN       домен сервера (обязателен)
  BOTAPI_BASE_URL     адрес сервера (находится по домену)
  BOTAPI_PORT         порт (8840), только на этой машине; снаружи его закрывает прокси с TLS
  BOTAPI_DB           файл с ботами и их ключами (data/botapi.sqlite)
  BOTAPI_DOCS_URL     адрес документации, который называет TarveskFather (без него он её не упоминает)

Подробнее: docs/bots.md
`;

await runProgram({
  name: 'botapi',
  help: HELP,
  portSetting: 'BOTAPI_PORT',
  async start() {
    const { env } = process;
    const dbPath = resolve(env.BOTAPI_DB || 'data/botapi.sqlite');
    mkdirSync(dirname(dbPath), { recursive: true });
    const service = await startBotApi({
      port: portSetting('BOTAPI_PORT', 8840),
      dbPath,
      adminToken: env.BOTAPI_ADMIN_TOKEN,
      domain: env.BOTAPI_DOMAIN,
      baseUrl: env.BOTAPI_BASE_URL || null,
      docsUrl: env.BOTAPI_DOCS_URL,
    });
    console.log(`[botapi] Tarvesk Bot API слушает :${service.port} · БД: ${dbPath}`);
    console.log(
      '[botapi] Методы: /bot<token>/getMe · sendMessage · getUpdates  |  Админ: /admin/createBot · /admin/bots · /admin/deleteBot',
    );
    return service;
  },
});
