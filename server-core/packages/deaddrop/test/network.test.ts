/** Nodes as real processes: they find each other, keep each packet on as many of them as they should, and outlive some. */
import assert from 'node:assert/strict';
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { until as waitUntil } from '../../../../tests/patience.ts';
import { freePorts } from '../../../../tests/ports.ts';
import { nodeClient, recipient } from './packets.ts';

const root = mkdtempSync(join(tmpdir(), 'deaddrop-network-'));
const ports = await freePorts(5);
const running = new Map<number, ChildProcess>();

async function start(port: number): Promise<void> {
  const options = {
    dataDir: join(root, String(port)),
    host: '127.0.0.1',
    port,
    publicUrl: `http://127.0.0.1:${port}`,
    seeds: `http://127.0.0.1:${ports[0]}`,
    group: `group-${port}`,
    rf: 3,
    gossipMs: 300,
    healMs: 100,
    // A living node on a busy machine must not be forgotten.
    nodeAgeMs: 10_000,
    listRate: { capacity: 1000, refillPerSec: 1000 },
  };
  const child = fork(new URL('./node-process.ts', import.meta.url), [JSON.stringify(options)], {
    env: { DD_BOOT: '0' },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  await once(child, 'message');
  running.set(port, child);
}

async function kill(port: number): Promise<void> {
  const child = running.get(port);
  running.delete(port);
  if (!child) return;
  child.kill('SIGKILL');
  await once(child, 'exit');
}

after(async () => {
  await Promise.all([...running.keys()].map(kill));
  rmSync(root, { recursive: true });
});

const client = (port: number) => nodeClient(`http://127.0.0.1:${port}`);

const until = (what: string, holds: () => Promise<boolean>) => waitUntil(holds, what);

test('five nodes lose two for good, and every packet arrives once', async () => {
  await Promise.all(ports.map(start));
  await until('everybody knows everybody', async () => {
    const healths = await Promise.all(ports.map((port) => client(port).health()));
    return healths.every(({ peers }) => peers === 5);
  });

  const bob = recipient();
  const packets = Array.from({ length: 40 }, () => bob.packet());
  const [first = 0] = ports;
  for (const packet of packets) assert.equal((await client(first).put(packet)).ok, true);

  /** How many of the living nodes hold each packet. */
  async function copies(): Promise<number[]> {
    const lists = await Promise.all([...running.keys()].map((port) => client(port).poll(bob.mailbox)));
    return packets.map(({ msgId }) => lists.filter((list) => list.includes(msgId)).length);
  }
  const onThree = async () => (await copies()).every((count) => count >= 3);
  await until('three copies of each', onThree);

  // The seed is among the lost, and a third node dies in the middle of the healing.
  const [, second = 0, third = 0] = ports;
  await Promise.all([kill(first), kill(second)]);
  await kill(third);
  await start(third);
  await until('three copies of each on the three that are left', onThree);

  // The recipient confirms at one node; the others hear of it from there.
  for (const { msgId } of packets) {
    assert.deepEqual(await client(third).post('/dd/ack', bob.ackOf(msgId)), { ok: true, deleted: true });
  }
  await until('nothing is left', async () => (await copies()).every((count) => count === 0));
});
