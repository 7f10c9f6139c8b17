import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { curEpoch, directoryMailbox, makeServerRecord, signAck, signRequest } from '@tarvesk/network';
import { dropNode } from '../../../../../tests/drop-node.ts';
import { createNetwork, FED, type Homeserver, startHomeserver, until } from '../federation/homeserver.ts';

/** Homeservers that never reached each other, and one node. */
async function strangers(t: TestContext, ...domains: string[]) {
  const node = await dropNode(t);
  const { clock } = createNetwork();
  const cfg = { deaddropNodes: node.url, federationAllowPrivate: true };
  const servers = [];
  for (const domain of domains) {
    const alone = { clock, resolver: {} as Record<string, string> };
    const server = await startHomeserver(t, alone, domain, { cfg });
    // Nobody else is found under any name.
    for (const other of domains) alone.resolver[other] ??= 'http://127.0.0.1:9';
    await server.ddfed?.syncDirectory();
    servers.push(server);
  }
  for (const { ddfed } of servers) await ddfed?.syncDirectory();
  return { node, clock, servers };
}

test('servers that could never reach each other find their keys through the nodes', async (t) => {
  const { servers } = await strangers(t, 'a.test', 'b.test');
  const [a, b] = servers;
  assert.ok(a && b);
  b.user('bob');
  const sent = await a.federateSend({ from: 'ann:a.test', to: 'bob:b.test', msgId: '1' });
  assert.equal(sent.ok, true);
  assert.deepEqual(await b.ddfed?.pollOnce(), { got: 1 });
  assert.equal(b.heldBy('bob:b.test').length, 1);
  assert.ok(b.lines.some((line) => line.includes('известен только из каталога')));
});

test('after a restart a server that is known from the nodes alone is heard at once, also when they have forgotten it', async (t) => {
  const { node, clock, servers } = await strangers(t, 'a.test', 'b.test');
  const [a, b] = servers;
  assert.ok(a && b);
  const bob = b.user('bob');
  const { folder, cfg } = b;
  let last = b;
  for (const msgId of ['1', '2']) {
    assert.equal((await a.federateSend({ from: 'ann:a.test', to: bob, msgId })).ok, true);
    await last.stop();
    last = await startHomeserver(t, { clock, resolver: { 'a.test': 'http://127.0.0.1:9' } }, 'b.test', {
      folder,
      cfg: { deaddropNodes: cfg.deaddropNodes },
    });
    assert.deepEqual(await last.ddfed?.pollOnce(), { got: 1 }, msgId);
    const mailbox = directoryMailbox(curEpoch(clock.now));
    for (const [id, item] of node.held) if (item.mailbox === mailbox) node.held.delete(id);
    node.servers.clear();
  }
});

test('a server with a bridge tells the other nodes of itself at once', async (t) => {
  const [bridge, seed] = [await dropNode(t), await dropNode(t)];
  const home = await startHomeserver(t, createNetwork(), 'home.test', {
    cfg: {
      deaddropNodes: seed.url,
      deaddropBridges: [{ relayId: bridge.nodeId, endpoint: bridge.url }],
      federationAllowPrivate: true,
    },
  });
  await home.ddfed?.syncDirectory();
  assert.deepEqual([bridge.servers.size, seed.servers.size, seed.held.size], [1, 1, 1]);
});

test('a server that joins later is heard by one that could never ask it for its key', async (t) => {
  const { clock, servers } = await strangers(t, 'a.test');
  const [a] = servers;
  assert.ok(a);
  clock.now += 60_000;
  const resolver = { 'a.test': 'http://127.0.0.1:9' };
  const late = await startHomeserver(t, { clock, resolver }, 'late.test', {
    cfg: { deaddropNodes: a.cfg.deaddropNodes },
  });
  resolver['a.test'] = 'http://127.0.0.1:9';
  a.cfg.resolver['late.test'] = 'http://127.0.0.1:9';
  await late.ddfed?.syncDirectory();
  const bob = a.user('bob');
  assert.equal((await late.federateSend({ from: 'eve:late.test', to: bob, msgId: '1' })).ok, true);
  assert.deepEqual(await a.ddfed?.pollOnce(), { got: 0 });
  await until(() => a.ddfed?.keysOf('late.test') !== null);
  clock.now += 15_000;
  assert.deepEqual(await a.ddfed?.pollOnce(), { got: 1 });
});

test('what a stranger took in the name of an unknown domain still reaches the true server', async (t) => {
  const { node, clock, servers } = await strangers(t, 'a.test', 'evil.test', 'b.test');
  const [a, evil, b] = servers;
  assert.ok(a && evil && b);
  node.servers.clear();
  node.held.clear();
  node.servers.set('b.test', makeServerRecord(evil.identity, 'b.test', [], clock.now));
  // A new start knows nothing but this record.
  const { folder } = a;
  await a.stop();
  const resolver: Record<string, string> = { 'b.test': 'http://127.0.0.1:9' };
  const cfg = { deaddropNodes: node.url };
  const again = await startHomeserver(t, { clock, resolver }, 'a.test', { cfg, folder });
  const bob = b.user('bob');
  assert.equal((await again.federateSend({ from: 'ann:a.test', to: bob, msgId: '1' })).ok, true);
  for (const msgId of node.held.keys()) {
    node.acks.set(msgId, { pub: evil.identity.edPubHex, sig: signAck(evil.identity.edPriv, msgId) });
  }
  clock.now += 20_000;
  await again.drainOutbox();
  assert.equal(again.store.countPlaced(), 0);

  resolver['b.test'] = b.cfg.resolver['b.test'] ?? '';
  await again.drainOutbox();
  assert.equal(b.heldBy(bob).length, 1);
  assert.deepEqual(again.store.waitingUsers(), []);
});

test('a stranger who announces a domain gets neither its packets nor its signature', async (t) => {
  const { node, clock, servers } = await strangers(t, 'a.test', 'b.test', 'evil.test');
  const [a, b, evil] = servers;
  assert.ok(a && b && evil);
  const claim = (domain: string) =>
    node.servers.set(`${domain} false`, makeServerRecord(evil.identity, domain, [], clock.now));
  claim('b.test');
  await a.ddfed?.syncDirectory();
  assert.equal(await a.resolvePubkeys('b.test'), null, 'while two disagree, nothing is sealed to either');

  // Once the true server has been heard of, no record counts against it.
  a.store._meta('fedkey:b.test', b.identity.edPubHex);
  await a.ddfed?.syncDirectory();
  assert.deepEqual(await a.resolvePubkeys('b.test'), { ed: b.identity.edPubHex, x: b.identity.xPubHex });
  // A search that found nothing is repeated after a few seconds.
  clock.now += 10_000;
  const body = { from: 'bob:b.test', to: a.user('ann'), msgId: 'forged' };
  const signer = { origin: 'b.test', audience: 'a.test', now: clock.now };
  const signedBy = ({ identity }: Homeserver) => ({
    ...body,
    _fsig: signRequest({ path: `${FED}send`, body }, { ...signer, privateKey: identity.edPriv }),
  });
  assert.equal((await a.post('a.test', 'send', signedBy(evil))).status, 403);
  assert.equal((await a.post('a.test', 'send', signedBy(b))).status, 200);
});
