/**
 * Runs a homeserver as its own process. Settings that have no variable come as JSON, and the test can have it send its queues.
 */
import { createServer } from '@tarvesk/server';

const server = await createServer(JSON.parse(process.env.HOMESERVER_OVERRIDES ?? '{}'));
process.on('message', (drain: 'drainOutbox' | 'drainScheduled') => {
  void server[drain]().then(() => process.send?.('drained'));
});
// The process ends with the test, also when that is killed.
process.on('disconnect', () => process.exit());
process.send?.('ready');
