import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Verify, x25519Pair } from '@tarvesk/crypto/primitives';
import { createHttpClient } from '@tarvesk/platform';
import { until } from '../../../../../tests/patience.ts';
import { serve } from '../../../../../tests/ports.ts';
import { loadConfig } from '../../src/config/index.ts';
import type { ServerIdentity } from '../../src/identity.ts';
import { createRewardsReport, reportsRewards } from '../../src/reports/rewards.ts';
import { createStatsReport, reportsStats, startStats } from '../../src/reports/stats.ts';

/** A wallet service that keeps all that it gets, and gives no useful answer. */
async function walletService(t: TestContext) {
  const got: { path: string | undefined; token: unknown; body: string }[] = [];
  const url = await serve(t, async (request, response) => {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    got.push({
      path: request.url,
      token: request.headers['x-report-token'],
      body: String(Buffer.concat(parts)),
    });
    response.writeHead(500).end('x'.repeat(100_000));
  });
  const http = createHttpClient();
  t.after(() => http.close());
  return { url, http, got };
}

function newIdentity(): ServerIdentity {
  const [ed, x] = [ed25519Pair(), x25519Pair()];
  return {
    ...{ edPriv: ed.privateKey, edPub: ed.publicKey, edPubHex: bytesToHex(ed.publicKey) },
    ...{ xPriv: x.privateKey, xPub: x.publicKey, xPubHex: bytesToHex(x.publicKey) },
  };
}

test('the statistics are signed as the wallet service puts them together', async (t) => {
  const { url, http, got } = await walletService(t);
  const identity = newIdentity();
  const report = createStatsReport({
    cfg: { ...loadConfig({}), domain: 'home.org', statsUrl: `${url}/api/stats/report` },
    store: { countAccounts: () => 2 } as never,
    delivered: { total: () => 7, persistDelivered() {}, bumpDelivered() {} },
    ...{ version: '1.2.3', identity, http, now: () => 1_700_000_000_999, isEnding: () => false, log() {} },
  });
  await report();
  const { sig, ...sent } = JSON.parse(got[0]?.body ?? '{}');
  assert.equal(
    JSON.stringify(sent),
    `{"serverId":"${identity.edPubHex}","domain":"home.org","delivered":7,"users":2,"version":"1.2.3","ts":1700000000}`,
  );
  const text = `${identity.edPubHex}|home.org|7|2|1.2.3|1700000000`;
  assert.ok(ed25519Verify(identity.edPub, utf8(text), hexToBytes(sig)));
});

test('the next report waits for as long as a timer can, whatever the settings say', async (t) => {
  const pauses: number[] = [];
  t.mock.method(globalThis, 'setTimeout', (next: () => void, ms: number) => {
    pauses.push(ms);
    if (pauses.length % 2 === 1) next();
    return { unref() {} };
  });
  const needs = { store: { countAccounts: () => 2 }, delivered: { total: () => 7, persistDelivered() {} } };
  for (const [setting, expected] of [
    [1.5, 1],
    [1e12, 2 ** 31 - 1],
  ]) {
    const cfg = { ...loadConfig({}), domain: 'home.org', statsMinMs: setting, statsMaxMs: setting };
    const rest = { version: '1.2.3', identity: newIdentity(), http: { request: async () => ({}) } };
    startStats({ cfg, ...needs, ...rest, now: Date.now, isEnding: () => false, log() {} } as never);
    await until(() => pauses.length % 2 === 0);
    assert.equal(pauses.at(-1), expected);
  }
});

for (const [domain, more, expected] of [
  ['home.org', {}, true],
  ['home.org', { statsUrl: 'Off' }, false],
  ['home.org', { storePath: undefined }, false],
  ['localhost', {}, false],
  ['a.TEST', {}, false],
  ['10.0.0.1', {}, false],
  ['latest.org', {}, true],
] as const) {
  test(`${domain} ${JSON.stringify(more)} ${expected ? 'reports' : 'reports no'} statistics`, () => {
    const cfg = { ...loadConfig({}), domain, storePath: 'x', statsUrl: 'https://wallet.org/', ...more };
    assert.equal(reportsStats(cfg as never), expected);
  });
}

test('each node is judged by itself, and nodes of private networks are left out', async (t) => {
  const { url, http, got } = await walletService(t);
  const node = (relayId: string, endpoint: string) => ({ relayId, endpoint, group: 'g' });
  const health = async (endpoint: string) => {
    const numbers = { uptimeMs: 1, acks: 2, bytes: 3 };
    if (endpoint.includes('good')) return { nodeId: 'a', ...numbers };
    if (endpoint.includes('false')) return { nodeId: 'a', ...numbers };
    throw new Error('silent');
  };
  const cfg = { ...loadConfig({}), deaddropRewardsUrl: `${url}/nodes`, deaddropRewardsToken: 'secret' };
  assert.deepEqual(
    [reportsRewards(cfg), reportsRewards({ ...cfg, deaddropRewardsToken: '' })],
    [true, false],
  );
  const nodes = [
    ...[node('a', 'https://good.org'), node('b', 'https://false.org'), node('c', 'http://silent.org:8820')],
    ...[
      node('d', 'http://192.168.0.1:8820'),
      node('e', 'http://[fd00::1]:8820'),
      node('f', 'http://n.local'),
    ],
  ];
  const refreshNodes = async () => nodes.length;
  await createRewardsReport({ cfg, deaddrop: { nodes, refreshNodes, health }, http })();
  const offline = (relayId: string, endpoint: string) =>
    `{"relayId":"${relayId}","endpoints":["${endpoint}"],"group":"g","online":false}`;
  const online =
    '{"relayId":"a","uptimeMs":1,"acks":2,"bytes":3,"endpoints":["https://good.org"],"group":"g","online":true}';
  assert.deepEqual(got, [
    {
      path: '/nodes',
      token: 'secret',
      body: `{"samples":[${online},${offline('b', 'https://false.org')},${offline('c', 'http://silent.org:8820')}]}`,
    },
  ]);
  await createRewardsReport({ cfg, deaddrop: { nodes: nodes.slice(3), refreshNodes, health }, http })();
  assert.equal(got.length, 1);
});
