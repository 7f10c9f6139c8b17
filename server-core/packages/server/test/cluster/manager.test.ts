import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HttpClient } from '@tarvesk/platform';
import { createClusterManager } from '../../src/cluster/index.ts';
import { loadConfig } from '../../src/config/index.ts';

test('why a node does not answer is told once, and that it answers again', async (t) => {
  let problem: string | null = 'self-signed certificate';
  const http = {
    async request() {
      if (problem) throw new Error(problem);
      return { status: 200, body: Buffer.from('{}') };
    },
  } as unknown as HttpClient;
  const lines: string[] = [];
  const { cluster } = loadConfig({ TARVESK_CLUSTER: 'true', TARVESK_CLUSTER_NODES: '10.0.0.1 10.0.0.2' });
  const manager = createClusterManager({
    cfg: { cluster: { ...cluster, selfIp: '10.0.0.1' } },
    serverIdentity: { edPriv: new Uint8Array(32), edPubHex: '' },
    domain: 'x.test',
    http,
    log: (line) => lines.push(line),
  });
  t.after(manager.stop);
  for (problem of ['self-signed certificate', 'self-signed certificate', null, null]) await manager.tick();
  const told = lines.filter((line) => line.includes('отвечает'));
  assert.equal(told.length, 2, lines.join('\n'));
  assert.match(told[0] ?? '', /10\.0\.0\.2 не отвечает: self-signed certificate/);
});
