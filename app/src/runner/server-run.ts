/** The homeserver's own process: it reports to the application, and ends with it. */
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage, within } from '@tarvesk/basics';
import { outliveLog } from '@tarvesk/platform/outlive-log';
import type { HomeserverHandle } from '@tarvesk/server';
import type { RunnerMessage } from './messages.ts';
import { snapshot } from './snapshot.ts';

const REPORT_MS = 3000;
const LAST_WORDS_MS = 100;
const LEAST_END_MS = 150;
const MOST_END_MS = 3000;

const stackOf = (error: unknown): unknown => (error instanceof Error ? error.stack : error);

let server: HomeserverHandle | undefined;
let report: NodeJS.Timeout | undefined;
let ending = false;

function send(message: RunnerMessage): void {
  if (process.connected) process.send?.(message, undefined, undefined, () => {});
}

async function end(): Promise<void> {
  if (ending) return;
  ending = true;
  clearInterval(report);
  // The closed channel tells the application that this process is ending.
  if (process.connected) process.disconnect();
  const closed = server?.closed;
  try {
    server?.closeAll();
  } catch (error) {
    console.error('[app]', stackOf(error));
  }
  await Promise.all([
    delay(LEAST_END_MS),
    closed &&
      within(
        MOST_END_MS,
        closed.catch(() => {}),
      ),
  ]);
  process.exit(0);
}

outliveLog();
process.on('uncaughtException', (error) => {
  console.error('[app] uncaught:', stackOf(error));
  send({ type: 'fatal', error: errorMessage(error) || 'uncaught' });
});
process.on('unhandledRejection', (reason) => console.error('[app] unhandledRejection:', stackOf(reason)));

const status = () => (server ? snapshot(server) : ({ running: false } as const));

if (process.send) {
  // The homeserver ends with the application. Otherwise nobody could end it, and the next start would find its port taken.
  process.on('disconnect', () => void end());
  process.on('message', (message: unknown) => {
    const { cmd } = Object(message);
    if (cmd === 'shutdown') void end();
    if (cmd === 'status') send({ type: 'status', ...status() });
  });
  if (!process.connected) void end();
}

try {
  const { startServer, takeOverrides } = await import('./start.ts');
  const overrides = takeOverrides(process.env);
  server = await startServer(overrides);
  if (ending) server.closeAll();
  const { domain, version, boundPorts } = server;
  const { users } = snapshot(server);
  console.log(
    `[app] homeserver up: ${domain} v${version} · ports ${boundPorts.join(',') || '—'} · users ${users}`,
  );
  send({ type: 'ready', info: snapshot(server) });
  report = setInterval(() => send({ type: 'status', ...status() }), REPORT_MS).unref();
} catch (error) {
  send({ type: 'fatal', error: errorMessage(error) || 'unknown' });
  console.error('[app] fatal:', stackOf(error));
  setTimeout(() => process.exit(1), LAST_WORDS_MS);
}
