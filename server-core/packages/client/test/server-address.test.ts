/*
 * Checks which addresses a client tries for a typed server name, which one it settles on, when it
 * moves to another node, and that it stays on TLS once a login was answered there. The address
 * tests use a stub probe that says whether a URL answers, so they touch no network. The node test
 * replaces the ping and the configuration of a real client. The last test runs local servers that
 * record who was asked, while one shared client variable is renamed and restarted in a fixed
 * order, each step building on the one before.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';
import { test } from 'node:test';
import { setDefaultCACertificates } from 'node:tls';
import { TarveskClient } from '@tarvesk/client/inside';
import { makeCertificate } from '../../../../tests/certificate.ts';
import { emptyFolder } from '../../../../tests/folder.ts';
import { listen, serve } from '../../../../tests/ports.ts';
import { candidateUrls, parseServerInput } from '../src/client/server/address.ts';
import { rebaseIfInsecure, resolveBaseUrl } from '../src/client/server/resolve.ts';

/**
 * Hosts under these domains get TLS addresses only. The match covers subdomains and ignores case,
 * as a.OWN.net shows below.
 */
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
  // Nothing answers. The protected host then fails with the ports that were tried, while an
  // ordinary host falls back to its first candidate.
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
  // The new address is written into the object that is passed in, and true reports the move. The
  // host h stays as it is, even though the probe would say yes to its port 8443.
  const old = { homeBase: 'http://own.net:8801' };
  assert.equal(await rebaseIfInsecure(old, { domains, probe }), true);
  assert.equal(old.homeBase, 'https://own.net:8443');
  assert.equal(await rebaseIfInsecure({ homeBase: 'http://h:8801' }, { domains, probe }), false);
});

test('a chosen node that misses two pings gives way to the nearest live one', async () => {
  const client = new TarveskClient({ name: 'a', userId: 'a:x.org', baseUrl: 'https://x.org:8443/' });
  client.clusterNodes = [{ host: 'de.x.org' }, { host: 'fi.x.org' }, { host: 'us.x.org', label: 'USA' }];
  client.serverConfig = async () => ({});
  const times: Record<string, number | null> = { '': 9, 'de.x.org': null, 'fi.x.org': 80, 'us.x.org': 20 };
  client.pingOne = async (host) => times[host] ?? null;

  assert.equal(client.selectServer(' DE.x.org '), 'https://de.x.org:8443');
  // The first miss only counts, so the choice stays. The second moves the client to us.x.org,
  // since 20 ms beats the 80 of fi.x.org.
  assert.deepEqual([await client.server.failOver(), client.serverChoice], [false, 'de.x.org']);
  assert.deepEqual([await client.server.failOver(), client.baseUrl], [true, 'https://us.x.org:8443']);

  // Sorted by time with silent nodes last. A node without a label is shown by the first part of
  // its host in capitals.
  const { nodes } = await client.pingClusterNodes();
  assert.deepEqual(
    nodes.map(({ label, ms }) => [label, ms]),
    [
      ['USA', 20],
      ['FI', 80],
      ['DE', null],
    ],
  );

  // With every node silent, two more misses bring the client back to its base address, now without
  // the trailing slash.
  for (const host of Object.keys(times)) times[host] = null;
  await client.server.failOver();
  assert.equal(await client.server.failOver(), true);
  assert.equal(client.baseUrl, 'https://x.org:8443');
});

test('a login that was answered over TLS never goes anywhere without, whatever the app names', async (t) => {
  const { tlsKey, tlsCert } = makeCertificate(emptyFolder(t), 'localhost');
  const [key, cert] = [readFileSync(tlsKey), readFileSync(tlsCert)];
  // The certificate is signed by no known authority. Without this, both TLS servers would fail in
  // the handshake and record nothing.
  setDefaultCACertificates([cert]);
  let askedAt: string[] = [];
  const answerAs =
    (place: string): RequestListener =>
    (_, res) => {
      askedAt.push(place);
      res.end('{}');
    };
  const overTls = async (place: string) => {
    const server = createServer({ key, cert }, answerAs(place));
    // Kept-alive connections would hold the server open after close, so they are cut too.
    t.after(() => server.close().closeAllConnections());
    return `https://localhost:${await listen(server)}`;
  };
  const [first, second] = [await overTls('first'), await overTls('second')];
  const plain = await serve(t, answerAs('plain'));

  let client = await new TarveskClient({ name: 'a', userId: 'a:x.org', baseUrl: first }).init();
  // Makes one ordinary request and one login, swallows failures, and returns the distinct places
  // that were reached. The log is emptied first, so earlier requests don't count.
  const asks = async () => {
    askedAt = [];
    await client._get('/').catch(() => {});
    await client.login('password', { neverSendPassword: true }).catch(() => {});
    return [...new Set(askedAt)].join();
  };
  const named = (baseUrl: string) => Object.assign(client, { baseUrl, homeBase: baseUrl });
  const restart = (changes: object) => {
    client = TarveskClient.fromState({ ...client.serializeState(), ...changes });
  };

  // The user had mistaken the address.
  assert.equal(await asks(), 'first');
  named(plain);
  client.token = 'secret';
  // A homeserver without TLS is looked for there as well, while its last answer is on its way.
  const late = client._get('/');
  // The address changes to https while the plain answer is pending. If that answer were credited
  // to the new address, the return to plain below would no longer reach it.
  named('https://localhost:1');
  await late;
  assert.equal(await asks(), '');
  named(plain);
  assert.equal(await asks(), 'plain');

  named(first);
  assert.equal(await asks(), 'first');
  named(plain);
  assert.equal(await asks(), 'first');
  // Even a saved state that names only the plain address doesn't undo the tie to TLS.
  restart({ baseUrl: plain, homeBase: plain });
  assert.equal(await asks(), 'first');
  // Another address that answers over TLS takes over the tie, and the restart below keeps it.
  named(second);
  assert.equal(await asks(), 'second');
  named(plain);
  restart({});
  assert.equal(await asks(), 'second');
  // The user says that there is no TLS any more.
  restart({ tlsBase: '' });
  assert.equal(await asks(), 'plain');
});
