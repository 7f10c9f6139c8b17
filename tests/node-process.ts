/** Runs dead-drop nodes as their own processes, each with its data folder. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { kill } from './kill.ts';

const ENTRY = new URL('../server-core/packages/deaddrop/test/node-process.ts', import.meta.url);

export type NodeProcess = ReturnType<typeof nodeProcess>;

/** `seeds` are the addresses of nodes that the new one knows from the beginning. With `drive` it lends disk space as well. */
export function nodeProcess(
  t: TestContext,
  port: number,
  seeds: readonly string[],
  { drive = false }: { drive?: boolean } = {},
) {
  const dataDir = mkdtempSync(join(tmpdir(), 'drop-node-'));
  const url = `http://127.0.0.1:${port}`;
  const options = {
    ...{ dataDir, port, host: '127.0.0.1', publicUrl: url, seeds: seeds.join(), group: String(port) },
    ...{ gossipMs: 1000, healMs: 2000, drive, mostLists: 1e6 },
  };
  let child: ChildProcess | undefined;

  t.after(async () => {
    await kill(child);
    rmSync(dataDir, { recursive: true, force: true });
  });
  return {
    url,
    kill: () => kill(child),
    async start(): Promise<void> {
      const env = { PATH: process.env.PATH, DD_BOOT: '0' };
      child = fork(ENTRY, [JSON.stringify(options)], { env, stdio: ['ignore', 'ignore', 'inherit', 'ipc'] });
      await once(child, 'message');
    },
  };
}
