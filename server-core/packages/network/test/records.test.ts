/*
 * Checks how signed records, endpoints and bootstrap bundles are accepted or refused. The tests
 * share one key pair made afresh on each run, so they compare outcomes and never fixed signature
 * bytes. Most of them sign something valid and then change one thing, which must turn the answer.
 * The bundle tests feed `Bootstrap` and its channels with stubs, so no network is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bytesToB64u } from '@tarvesk/crypto/base64';
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { cpuMs, slowHost } from '../../../../tests/patience.ts';
import {
  Bootstrap,
  bakedChannel,
  channelsFromConfig,
  groupOfNode,
  makeBootstrapBundle,
  makeRecord,
  makeServerRecord,
  verifyRecord,
  verifyServerRecord,
  webEndpoint,
} from '../src/index.ts';

const { privateKey: priv, publicKey } = ed25519Pair();
const pub = bytesToHex(publicKey);
const keys = { priv, nodeId: pub };

test('a node record holds only as it was signed', () => {
  const record = makeRecord(keys, ['http://n.example.org:8820'], 5);
  // The record was signed without a group, and an empty one counts as the same. The trip through
  // JSON stands for its way between nodes.
  assert.ok(verifyRecord(JSON.parse(JSON.stringify({ ...record, group: '' }))));
  for (const changed of [
    { addedAt: 6 },
    { endpoints: [] },
    { group: 'x' },
    { group: null },
    { group: 1 },
    { sig: 'no' },
  ]) {
    assert.ok(!verifyRecord({ ...record, ...changed }), JSON.stringify(changed));
  }
  // Anything may arrive from outside, so the answer must be false and not an exception.
  for (const none of [null, undefined, 'text', [], { relayId: pub }]) assert.ok(!verifyRecord(none));
  // The signature here is genuine. The length of the group alone makes the record unacceptable.
  assert.ok(
    !verifyRecord(makeRecord(keys, ['http://n.example.org'], 5, 'x'.repeat(1024))),
    'too long to keep',
  );
  // `JSON.parse` builds these 8000 levels, but a verifier that has to write them out again may run
  // out of stack. It must still answer false.
  const endpoints = JSON.parse('['.repeat(8000) + ']'.repeat(8000));
  assert.ok(!verifyRecord({ ...record, endpoints }), 'nested too deeply to be written');
});

test('the keys of a server record count in the order in which they were signed', () => {
  const record = makeServerRecord({ edPriv: priv, edPubHex: pub, xPubHex: 'cd' }, 'x.org', ['https://x.org']);
  assert.ok(verifyServerRecord(record));
  // The values are the same and only their order differs. Code that rebuilds `keys` must therefore
  // keep `ed` before `x`.
  assert.ok(!verifyServerRecord({ ...record, keys: { x: 'cd', ed: pub } }));
  assert.ok(!verifyServerRecord({ ...record, keys: { ed: pub } }));
});

// Only a bare origin passes, and its closing slash is dropped. The lone "?" is a case of its own:
// the URL parser reports an empty query for it, so a look at `search` alone would miss it.
for (const [text, expected] of [
  ['http://n.example.org:8820/', 'http://n.example.org:8820'],
  ['https://[2001:db8::1]', 'https://[2001:db8::1]'],
  ['http://n.example.org/admin', null],
  ['http://n.example.org?', null],
  ['http://user@n.example.org', null],
  ['ftp://n.example.org', null],
  ['n.example.org', null],
  [5, null],
] as const) {
  test(`the endpoint ${text}`, () => assert.equal(webEndpoint(text), expected));
}

test('an endpoint of half a megabyte is refused unread', async () => {
  // The right answer isn't enough here, since a slow parser would also end with null. So the time
  // is measured as well.
  const took = await cpuMs(() => assert.equal(webEndpoint(`http://${slowHost()}`), null));
  assert.ok(took < 2000, `${took} ms`);
});

// A label given by the operator wins over the host name. Without a usable URL the group is the
// start of the node's id, so such nodes don't all fall into one group.
for (const [endpoint, label, expected] of [
  ['http://a.b.example.org:1', '', 'example.org'],
  ['http://10.1.2.3', '', '2.3'],
  ['http://localhost:8820', '', 'localhost'],
  ['nothing', '', pub.slice(0, 6)],
  ['http://a.example.org', 'home', 'home'],
] as const) {
  test(`the failure group of ${endpoint} ${label}`, () => {
    assert.equal(groupOfNode(makeRecord(keys, [endpoint], 1, label)), expected);
  });
}

const bundle = (seed: string, epoch: number) => makeBootstrapBundle(bytesToHex(priv), [seed], { epoch });

test('the newest bundle wins, whatever the channels say and when they fail', async () => {
  // The seeds are exchanged after signing. Epoch 9 is the highest of all, so this bundle would win
  // if epochs were compared before signatures.
  const forged = { ...bundle('http://forged', 9), seeds: ['http://other'] };
  let cache = '';
  const bootstrap = new Bootstrap({
    maintainerPubHex: pub,
    channels: [
      async () => {
        throw new Error('blocked');
      },
      bakedChannel(undefined),
      bakedChannel(forged),
      bakedChannel(bundle('http://old', 1)),
      bakedChannel(bundle('http://first', 2)),
      bakedChannel(bundle('http://second', 2)),
    ],
    cache: {
      read: () => cache,
      // The text is kept before the error is thrown. So `resolve` has to survive a failed write,
      // and the checks below still find something in the cache.
      write(text) {
        cache = text;
        throw new Error('disk full');
      },
    },
  });
  assert.deepEqual(bootstrap.seeds, []);
  // Epoch 9 fails its signature and 2 beats 1. Of the two bundles with epoch 2, the one listed
  // first stays.
  assert.deepEqual(await bootstrap.resolve(), ['http://first']);
  const read = () => cache;
  // The seeds are there straight after construction, read from the cache without `resolve`. The
  // same text under another maintainer's key gives none, so cached bundles are verified, too.
  assert.deepEqual(new Bootstrap({ maintainerPubHex: pub, cache: { read, write() {} } }).seeds, [
    'http://first',
  ]);
  assert.deepEqual(
    new Bootstrap({ maintainerPubHex: 'ab'.repeat(32), cache: { read, write() {} } }).seeds,
    [],
  );
});

test('a bundle arrives in a DNS record cut into strings, or as a document', async () => {
  const found = bundle('http://seed', 4);
  const code = bytesToB64u(utf8(JSON.stringify(found)));
  const asked: unknown[] = [];
  const channels = channelsFromConfig(
    { doh: [{ name: 'b.example.org' }], https: [{ url: 'https://x/boot', host: 'front' }] },
    async (url, headers) => {
      asked.push([url, headers]);
      // A string in a TXT record holds at most 255 bytes, so long codes come in pieces, which must
      // be joined without a gap. The space in the last string then ends the code.
      const data = `"v=1 tarvesk-boot=${code.slice(0, 50)}" "${code.slice(50)}" " more"`;
      return { status: 200, json: url.includes('type=TXT') ? { Answer: [{ data }] } : found };
    },
  );
  assert.deepEqual(await Promise.all(channels.map((channel) => channel())), [found, found]);
  // The list pins the headers and the order of the requests, with DNS first. The configured `host`
  // is sent as a header although the URL names another host.
  assert.deepEqual(asked, [
    ['https://cloudflare-dns.com/dns-query?name=b.example.org&type=TXT', { accept: 'application/dns-json' }],
    ['https://x/boot', { host: 'front' }],
  ]);
});
