import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { candidateUrls, parseServerInput } from '../src/client/server/address.ts';
import { rebaseIfInsecure, resolveBaseUrl } from '../src/client/server/resolve.ts';

const domains = ['own.net'];
const TLS = ['https://h:443', 'https://h:8443', 'https://h:2053'];
const PLAIN = [8801, 80, 993, 995, 587, 465, 143, 110, 25].map((port) => `http://h:${port}`);

for (const [input, expected] of [
  ['h', [...TLS, ...PLAIN]],
  [' HTTP://h/path ', [...TLS, ...PLAIN]],
  ['https://h//', TLS],
  ['h:8443', ['https://h:8443']],
  ['h:8801/x', ['http://h:8801']],
  ['http://h:8443', ['http://h:8443']],
  ['a.OWN.net', TLS.map((url) => url.replace('//h', '//a.OWN.net'))],
] as const) {
  test(`addresses to try for "${input}"`, () => {
    assert.deepEqual(candidateUrls(parseServerInput(input), domains), expected);
  });
}

test('a protected host is never asked over plain HTTP', async () => {
  assert.throws(() => candidateUrls(parseServerInput('own.net:8801'), domains), /допустим только https/);
  const probe = async () => false;
  await assert.rejects(resolveBaseUrl('own.net', { domains, probe }), /443, 8443, 2053/);
  assert.equal(await resolveBaseUrl('h', { domains, probe }), 'https://h:443');
});

test('the first address in order wins, however late it answers', async () => {
  const probe = async (url: string) => {
    if (url === 'https://h:8443') await new Promise(setImmediate);
    return url === 'https://h:8443' || url === 'http://h:8801';
  };
  assert.equal(await resolveBaseUrl('h', { domains, probe }), 'https://h:8443');
});

test('an old plain address of a protected host moves to TLS', async () => {
  const probe = async (url: string) => url.endsWith(':8443');
  const old = { baseUrl: 'http://own.net:8801', homeBase: 'http://own.net:8801' };
  assert.equal(await rebaseIfInsecure(old, { domains, probe }), true);
  assert.deepEqual(old, { baseUrl: 'https://own.net:8443', homeBase: 'https://own.net:8443' });
  const other = { baseUrl: 'http://h:8801', homeBase: 'http://h:8801' };
  assert.equal(await rebaseIfInsecure(other, { domains, probe }), false);
});

test('a chosen node that misses two pings gives way to the nearest live one', async () => {
  const client = new TarveskClient({ name: 'a', userId: 'a:x.org', baseUrl: 'https://x.org:8443/' });
  client.clusterNodes = [{ host: 'de.x.org' }, { host: 'fi.x.org' }, { host: 'us.x.org', label: 'USA' }];
  client.serverConfig = async () => ({});
  const times: Record<string, number | null> = { '': 9, 'de.x.org': null, 'fi.x.org': 80, 'us.x.org': 20 };
  client.pingOne = async (host) => times[host] ?? null;

  assert.equal(client.selectServer(' DE.x.org '), 'https://de.x.org:8443');
  assert.deepEqual([await client.server.failOver(), client.serverChoice], [false, 'de.x.org']);
  assert.deepEqual([await client.server.failOver(), client.baseUrl], [true, 'https://us.x.org:8443']);

  const { nodes } = await client.pingClusterNodes();
  assert.deepEqual(
    nodes.map(({ label, ms }) => [label, ms]),
    [
      ['USA', 20],
      ['FI', 80],
      ['DE', null],
    ],
  );

  for (const host of Object.keys(times)) times[host] = null;
  await client.server.failOver();
  assert.equal(await client.server.failOver(), true);
  assert.equal(client.baseUrl, 'https://x.org:8443');
});
