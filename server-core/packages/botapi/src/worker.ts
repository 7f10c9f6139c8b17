/** The bot API in a thread of the homeserver: what strangers write to bots must not slow down everybody's messages. */
import { parentPort, workerData } from 'node:worker_threads';
import { errorMessage } from '@tarvesk/basics';
import { type BotApiNotice, type BotApiOptions, startBotApi } from './index.ts';

const tell = (notice: BotApiNotice): void => parentPort?.postMessage(notice);

process.on('unhandledRejection', (reason) => console.error(`[botapi] ⚠ ${errorMessage(reason)}`));
let service: Awaited<ReturnType<typeof startBotApi>> | undefined;
parentPort?.on('message', (message) => {
  if (message === 'ping') return tell({ isAlive: true });
  // While the service is still starting, the thread ends at once: the service may wait for the homeserver, which is
  // ending too.
  if (!service) process.exit();
  service.closeAll();
  // The thread ends even if a bot's client still waits, such as for a device list that never comes.
  void service.closed.then(() => process.exit());
});
try {
  service = await startBotApi(workerData as BotApiOptions);
  tell({ port: service.port });
} catch (error) {
  tell({ failed: errorMessage(error) });
  process.exit();
}
