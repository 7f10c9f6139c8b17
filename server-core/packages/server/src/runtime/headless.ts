/** The headless entry: sound defaults for a server that nobody configured, and an end that tells why. */
import { errorMessage, every } from '@tarvesk/platform';
import { checkSettings, loadConfig, settingsFileProblem } from '../config/index.ts';
import type { HomeserverHandle } from '../server.ts';
import { startCheckpointsWhenBusy } from '../store/index.ts';
import { portList } from './listeners.ts';
import type { Overrides } from './settings.ts';
import { createSpareMemory } from './spare-memory.ts';

const DEFAULT_STORE = 'data/store.sqlite';
const MEMORY_LOOK_MS = 30_000;

function headlessDefaults(): Overrides {
  const { TARVESK_CONFIG, TARVESK_PORTS } = process.env;
  const { storePath, port } = loadConfig();
  const overrides: Overrides = { __standalone: true };
  if (!storePath) overrides.storePath = DEFAULT_STORE;
  // One port that a normal user may open. `ports` stays whole: other servers are looked for on all of them.
  if (!TARVESK_CONFIG && !TARVESK_PORTS) overrides.port = port;
  return overrides;
}

function fail(reason: string): never {
  process.stderr.write(`[homeserver] ⚠ сервер не запущен: ${reason}\n`);
  process.exit(1);
}

export async function runHeadless(
  createServer: (overrides: Overrides) => Promise<HomeserverHandle>,
): Promise<void> {
  process.on('uncaughtException', (error) =>
    console.error('[homeserver] uncaughtException (продолжаем):', errorMessage(error)),
  );
  process.on('unhandledRejection', (reason) =>
    console.error('[homeserver] unhandledRejection (продолжаем):', errorMessage(reason)),
  );

  const problem = settingsFileProblem(process.env);
  if (problem) fail(problem);
  const problems = checkSettings(process.env);
  for (const { text } of problems) console.error(`[homeserver] ⚠ ${text}`);
  const stopping = problems.filter(({ stops }) => stops);
  if (stopping.length > 0)
    fail(`сначала исправьте настройки: ${stopping.map(({ text }) => text).join('; ')}`);
  const overrides = headlessDefaults();
  const server = await createServer(overrides).catch((error: unknown) => fail(errorMessage(error)));
  if (server.boundPorts.length === 0) {
    server.closeAll();
    const ports = portList(server.cfg, overrides).join(', ');
    fail(`ни один порт не открылся (заняты или запрещены): ${ports}`);
  }

  const checkpoints = startCheckpointsWhenBusy(server.store, console.error);
  every('память', MEMORY_LOOK_MS, createSpareMemory(), { log: console.error });
  const stop = () => {
    server.closeAll();
    void Promise.allSettled([server.closed, checkpoints.stop()]).then(() => process.exit(0));
  };
  process.once('SIGTERM', stop);
  process.once('SIGINT', stop);
}
