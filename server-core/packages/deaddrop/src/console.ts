/** Runs a node as a program of its own, with help, diagnostics and automatic updates. */
import { every } from '@tarvesk/basics';
import { createSpareMemory } from '@tarvesk/platform';
import { runProgram } from '@tarvesk/service';
import { answersOn, NODE, startAutoUpdate } from '@tarvesk/updates/node';
import { keepDiagnostics } from './diagnostics.ts';
import { unreadSettings } from './settings.ts';
import { startNode, VERSION } from './start-node.ts';

/**
 * The defaults in brackets are plain text that nothing here ties to the settings, so a changed
 * default must be changed in this text too.
 */
const HELP = `
Узел-тайник: хранит запечатанные пакеты для серверов, которые не могут связаться друг с другом напрямую.
Прочитать их он не может.

  DD_PUBLIC       адрес узла снаружи, например http://203.0.113.5:8820; без него узел никто не найдёт
  DD_PORT         порт (8820)
  DD_HOST         адрес, на котором узел слушает (все)
  DD_DATA         папка данных (~/.tarvesk-deaddrop)
  DD_MAX_BYTES    сколько байт хранить (2 ГиБ)
  DD_SEEDS        адреса других узлов через запятую (обычно не нужны)
  DD_GROUP        метка узлов, которые могут отказать вместе (один владелец, один дата-центр)
  DD_STATUS_KEY   ключ, с которым страница /status открывается не только с этой машины
  DD_PRIVATE=1    узел-мост: не попадает в общие списки, его билет вы передаёте серверам сами
  DD_STEALTH_PSK  ключ стелс-порта, на котором узел выглядит обычным сайтом; DD_STEALTH_PORT — порт (8443)
  DD_POW_BITS     работа, которую отправитель делает за каждый пакет (0)
  DD_DRIVE=1      хаб распределённого диска
  DD_AUTOUPDATE=0 не обновляться самому

Все настройки: docs/dead-drop-node.md
`;

const MEMORY_MS = 30_000;

export async function runConsole(): Promise<void> {
  await runProgram({
    name: 'deaddrop',
    help: HELP,
    onFault: (kind, message) => console.error(`⚠ ${kind}: ${message}`),
    async start() {
      // Comes before the start, so the operator reads about problems in the settings even when the
      // node then fails to start.
      for (const problem of unreadSettings(process.env)) console.error(`[deaddrop] ⚠ ${problem}`);
      const node = await startNode();
      // Has to wait for the started node, which tells the data folder.
      keepDiagnostics(node.dataDir);
      // createSpareMemory is called once; what it returns is the job that is repeated every 30
      // seconds.
      every('память', MEMORY_MS, createSpareMemory());
      // Only exactly `0` turns updates off; `false` or an empty value leaves them on.
      if (process.env.DD_AUTOUPDATE === '0') {
        console.log('[update] автообновление выключено (DD_AUTOUPDATE=0)');
      } else {
        node.autoUpdate = startAutoUpdate(NODE, {
          entry: import.meta.url,
          version: VERSION,
          dataDir: node.dataDir,
          log: console.log,
          // Reads port and host from the node when called, not when the updater is set up.
          answers: () => answersOn(node.port, node.host),
        });
      }
      const closed = Promise.withResolvers<void>();
      // closeAll returns at once, while `closed` resolves only after node.stop() has finished, so
      // whoever needs the end of the shutdown must await `closed`.
      return { closeAll: () => void node.stop().then(closed.resolve), closed: closed.promise };
    },
  });
}
