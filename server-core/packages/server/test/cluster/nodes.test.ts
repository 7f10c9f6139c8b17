import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHttpClient } from '@tarvesk/platform';
import { DNS_TOKEN, startDnsProvider } from '../../../../../tests/cluster/dns-provider.ts';
import { makeCloudflareDns, reconcileA } from '../../src/cluster/dns.ts';
import { clusterTopology, parseNodeLine } from '../../src/cluster/nodes.ts';
import { loadConfig } from '../../src/config/index.ts';

test('a node line in any order', () => {
  const whole = { host: '10.0.0.1', ip: '10.0.0.1', fqdn: 'n1.x.org', cc: 'DE', port: 443 };
  for (const [line, expected] of [
    ['10.0.0.1 de N1.x.org', whole],
    ['https://n1.x.org/ DE 10.0.0.1', whole],
    ['10.0.0.1:8443', { ...whole, fqdn: '', cc: '', port: 8443 }],
    ['[fe80::1]:8443', { host: 'fe80::1', ip: 'fe80::1', fqdn: '', cc: '', port: 8443 }],
    ['fe80::1', { host: 'fe80::1', ip: 'fe80::1', fqdn: '', cc: '', port: 443 }],
    ['n1.x.org', { host: 'n1.x.org', ip: '', fqdn: 'n1.x.org', cc: '', port: 443 }],
    ['de 7 word', null],
  ] as const) {
    assert.deepEqual(parseNodeLine(line, 443), expected, line);
  }
});

test('every node computes the same list and finds itself in it', () => {
  const { cluster } = loadConfig({});
  const nodes = ['10.0.0.9', '10.0.0.10', '10.0.0.9', 'fe80::1'];
  const topology = clusterTopology({ ...cluster, nodes }, 'X.org', () => ['10.0.0.10', 'fe80::1']);
  assert.deepEqual(topology.ids, ['10.0.0.10', '10.0.0.9', 'fe80::1']);
  assert.deepEqual([topology.selfIp, topology.domain], ['10.0.0.10', 'x.org']);
  assert.equal(topology.urlOf('fe80::1'), 'https://[fe80::1]:443');
});

test('DNS records: only addresses of the cluster go, and never the last one', async (t) => {
  const [a, b, foreign] = ['10.0.0.1', '10.0.0.2', '203.0.113.9'];
  const http = createHttpClient();
  t.after(http.close);
  for (const [held, desired, createFails, expected] of [
    [[a, b, foreign], [a], false, [a, foreign]],
    [[b], [a], false, [a]],
    [[b], [a], true, [b]],
    [[a, b], [], false, [b]],
    [[a], [a], false, [a]],
  ] as const) {
    const provider = await startDnsProvider('x.org', held);
    t.after(provider.close);
    const dns = makeCloudflareDns({
      http,
      api: provider.url,
      token: DNS_TOKEN,
      zone: 'x.org',
      record: 'x.org',
    });
    const lines: string[] = [];
    const pass = () =>
      reconcileA(createFails ? { ...dns, createA: async () => false } : dns, {
        desired,
        ours: [a, b],
        log: (line) => lines.push(line),
      });
    assert.deepEqual([...(await pass()).records].sort(), expected);
    assert.deepEqual(provider.addresses(), expected);
    lines.length = 0;
    await pass();
    assert.deepEqual([lines, provider.refused], [[], []], 'a second pass changes nothing');
  }
});

test('a wrong token or zone ends the pass with a reason and without the token', async (t) => {
  const http = createHttpClient();
  const provider = await startDnsProvider('x.org', ['10.0.0.1']);
  t.after(() => {
    http.close();
    provider.close();
  });
  for (const [token, zone, expected] of [
    [DNS_TOKEN, 'y.org', 'cloudflare: зона не найдена: y.org'],
    ['wrong', 'a1'.repeat(16), 'cloudflare: list A не удался'],
  ] as const) {
    const dns = makeCloudflareDns({ http, api: provider.url, token, zone, record: 'x.org' });
    await assert.rejects(reconcileA(dns, { desired: [], ours: [], log() {} }), { message: expected });
  }
});
