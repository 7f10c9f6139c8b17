/** A homeserver process for scenarios: settings that no variable sets come as JSON, and the outbox drains on demand. */
import { createServer } from '@tarvesk/server';

const server = await createServer(JSON.parse(process.env.HOMESERVER_OVERRIDES ?? '{}'));
process.on('message', () => {
  void server.drainOutbox().then(() => process.send?.('drained'));
});
// Nothing outlives the test, however that ends.
process.on('disconnect', () => process.exit());
process.send?.('ready');
