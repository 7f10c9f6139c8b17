/** A homeserver process for scenarios: settings that no variable sets come as JSON, and its drains run on demand. */
import { createServer } from '@tarvesk/server';

const server = await createServer(JSON.parse(process.env.HOMESERVER_OVERRIDES ?? '{}'));
process.on('message', (drain: 'drainOutbox' | 'drainScheduled') => {
  void server[drain]().then(() => process.send?.('drained'));
});
// Nothing outlives the test, however that ends.
process.on('disconnect', () => process.exit());
process.send?.('ready');
