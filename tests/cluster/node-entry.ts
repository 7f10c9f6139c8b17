/** Runs one homeserver of a cluster as its own process. The test asks it questions and gives it commands. */
import { createServer } from '@tarvesk/server';

const { cluster } = await createServer(JSON.parse(process.env.HOMESERVER_OVERRIDES ?? '{}'));

const commands = {
  tick: () => cluster.tick(),
  status: () => cluster.status(),
  write: (entry: { user: string; kind: string; msgId?: string; data?: unknown }) =>
    cluster.replicator?.write(entry),
  journal: () => cluster.replicator?.wal.snapshot(),
  owner: (user: string) => cluster.replicator?.owner(user),
};
export type Command = keyof typeof commands;

process.on('message', async ([id, name, argument]: [number, Command, never]) => {
  process.send?.({ id, answer: await commands[name](argument) });
});
process.on('disconnect', () => process.exit());
process.send?.('ready');
