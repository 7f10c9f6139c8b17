import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { DAY_MS } from '@tarvesk/basics';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { makeRecord, makeServerRecord, NodeProofs, type NodeRecord, placement } from '@tarvesk/network';
import type { PeerClient, PeerRequest } from '@tarvesk/platform';
import type { ServiceRequest } from '@tarvesk/service';
import { emptyFolder } from '../../../../tests/folder.ts';
import { until } from '../../../../tests/patience.ts';
import { createGossip } from '../src/gossip.ts';
import { makeHealer } from '../src/healing/healer.ts';
import { recordRoutes } from '../src/http/record-routes.ts';
import { Directory } from '../src/records/directory.ts';
import { type LiveNode, Registry } from '../src/records/registry.ts';
import { Store } from '../src/store/store.ts';
import { recipient } from './packets.ts';

const root = emptyFolder({ after });
let files = 0;
const newPath = () => join(root, String(++files));
const log = () => {};

const newKeys = () => {
  const { privateKey: priv, publicKey } = ed25519Pair();
  return { priv, nodeId: bytesToHex(publicKey) };
};

test('a node counts for an hour after it was heard of itself, and its newest record holds', async () => {
  let now = 100 * DAY_MS;
  const path = newPath();
  const keys = newKeys();
  const open = () => new Registry({ path, ownId: 'own', now: () => now, log });
  const registry = open();
  const endpointOf = ({ endpoint }: LiveNode) => endpoint;
  assert.ok(registry.upsert(makeRecord(keys, ['http://new.example.org/', 'http://x/admin'], now)));
  assert.ok(registry.upsert(makeRecord(keys, ['http://old.example.org'], now - 5)));
  assert.ok(!registry.upsert(makeRecord(newKeys(), ['http://ahead.example.org'], now + DAY_MS + 1)));
  assert.deepEqual(registry.nodes().map(endpointOf), ['http://new.example.org']);

  // Two living nodes that hand each other the record of a dead one.
  now += 3_599_999;
  await registry.learn(registry.list);
  assert.equal(registry.nodes().length, 1);
  now += 1;
  assert.deepEqual([registry.nodes().length, registry.size], [0, 1]);
  await registry.learn([makeRecord(keys, ['http://back.example.org'], now)]);
  assert.equal(registry.nodes().length, 1);

  await registry.close();
  assert.equal(JSON.parse(readFileSync(path, 'utf8')).length, 1);
  assert.deepEqual(open().nodes().map(endpointOf), ['http://back.example.org']);
});

test('invented nodes get nothing: each must answer at its address, and four at one count', async () => {
  const honest = newKeys();
  const invented = Array.from({ length: 9 }, newKeys);
  const answers = new Map<string, string>();
  let isOnline = true;
  const proofs = new NodeProofs({
    placeOf: async (endpoint) => (endpoint.includes('evil') ? '6.6.6.6' : endpoint),
    nodeIdAt: async (endpoint) => (isOnline && answers.get(endpoint)) || Promise.reject(new Error('silent')),
  });
  const registry = new Registry({ path: newPath(), ownId: 'own', proofs, log });
  invented.forEach((keys, i) => {
    const endpoint = `http://evil-${i}.example.org`;
    if (i > 0) answers.set(endpoint, keys.nodeId);
    registry.upsert(makeRecord(keys, [endpoint]));
  });
  answers.set('http://honest.example.org', honest.nodeId);
  registry.upsert(makeRecord(honest, ['http://honest.example.org']));
  registry.upsert(makeRecord(newKeys(), ['http://honest.example.org']));
  isOnline = false;
  await registry.prove();
  assert.deepEqual(registry.nodes(), []);
  isOnline = true;
  await registry.prove();
  assert.deepEqual(
    registry.nodes().map(({ relayId }) => relayId),
    [...invented.slice(1, 5), honest].map(({ nodeId }) => nodeId),
  );

  for (let n = 0; n < 200; n++) registry.upsert(makeRecord(newKeys(), [`http://silent-${n}.example.org`]));
  const directory = new Directory({ path: newPath(), log });
  const route = recordRoutes({ registry, directory, listPageMax: 9 }).find(
    ({ path }) => path === '/registry/list',
  );
  const answer = await route?.handle({ address: '203.0.113.5' } as ServiceRequest);
  const { records } = answer as { records: NodeRecord[] };
  // Eight of the invented ones do answer.
  assert.ok(records.some(({ relayId }) => relayId === honest.nodeId));
});

test('a crowd of silent nodes keeps no real one from being asked', async () => {
  const nodes = Array.from({ length: 130 }, (_, i) => ({ relayId: `n${i}`, endpoint: `http://n${i}` }));
  const last = nodes.slice(-1);
  const proofs = new NodeProofs({
    placeOf: async (endpoint) => endpoint,
    nodeIdAt: async (endpoint) => (endpoint === 'http://n129' ? 'n129' : Promise.reject(new Error('silent'))),
  });
  for (let pass = 0; pass < 3; pass++) await proofs.check(nodes);
  assert.deepEqual(proofs.proven(nodes), last);
});

test('an address is asked once, however many invented nodes name it', async () => {
  const nodes = Array.from({ length: 100 }, (_, i) => ({ relayId: `n${i}`, endpoint: 'http://n99' }));
  let asked = 0;
  const proofs = new NodeProofs({
    placeOf: async (endpoint) => endpoint,
    async nodeIdAt() {
      asked++;
      return 'n99';
    },
  });
  for (let pass = 0; pass < 3; pass++) await proofs.check(nodes);
  assert.deepEqual([asked, proofs.proven(nodes)], [1, nodes.slice(-1)]);
});

test('a round of gossip tells everybody of this node, and takes in whom they know', async () => {
  const own = newKeys();
  const told: unknown[] = [];
  const known = Array.from({ length: 300 }, () => makeRecord(newKeys(), ['http://n.example.org']));
  const peers: PeerClient = {
    async ask({ endpoint, path, body }) {
      if (endpoint.includes('silent')) throw new Error('time-out');
      told.push([endpoint, path, JSON.parse(String(body)).records[0].relayId]);
      return { status: 200, headers: {}, body: Buffer.alloc(0) };
    },
    askJson: async ({ path }) => ({ records: path === '/registry/list' ? known : 'none' }),
  };
  const registry = new Registry({ path: newPath(), ownId: own.nodeId, log });
  const gossip = createGossip({
    registry,
    directory: new Directory({ path: newPath(), log }),
    peers,
    seeds: () => ['http://silent', 'http://seed', 'http://own'],
    ownUrl: 'http://own',
    ownRecord: () => makeRecord(own, ['http://own']),
  });
  await gossip();
  assert.deepEqual(told, [['http://seed', '/registry/announce', own.nodeId]]);
  assert.equal(registry.size, 301);
});

/** A node with a real store, among others that exist only as answers to its requests. */
async function healerAmong(
  others: number,
  answer: (node: LiveNode, path: string, msgIds: string[]) => unknown,
  hear: (request: PeerRequest) => void = () => {},
  maxBytes = 2 ** 30,
) {
  const store = new Store(newPath(), { maxBytes });
  const packet = recipient().packet();
  await store.put(packet);
  const nodes: LiveNode[] = Array.from({ length: others + 1 }, (_, i) => {
    const endpoint = `http://n${i}`;
    return { relayId: `n${i}`, endpoint, endpoints: [endpoint], group: endpoint };
  });
  const order = placement(packet.msgId, nodes, nodes.length);
  const asked: string[] = [];
  const peers: PeerClient = {
    async ask({ endpoint, path }) {
      const node = nodes.find((other) => other.endpoint === endpoint);
      return { status: 200, headers: {}, body: Buffer.from((node && answer(node, path, [])) as Uint8Array) };
    },
    async askJson(request) {
      const { endpoint, path, body } = request;
      hear(request);
      asked.push(`${endpoint.slice(7)} ${path}`);
      const node = nodes.find((other) => other.endpoint === endpoint);
      const { msgIds = [] } = path === '/dd/have' ? JSON.parse(String(body)) : {};
      return node && answer(node, path, msgIds);
    },
  };
  /** `place` is the tested node's place in the order in which nodes should hold the packet. */
  const healer = (place: number, rf: number) =>
    makeHealer({ store, registry: { nodes: () => nodes }, nodeId: order[place] ?? '', peers }, { rf });
  return { store, packet, order, asked, healer };
}

test('a homeserver’s name belongs to the key that its domain shows, else to nobody once two claim it', async () => {
  const recordOf = ({ priv, nodeId }: ReturnType<typeof newKeys>) =>
    makeServerRecord({ edPriv: priv, edPubHex: nodeId, xPubHex: '' }, 'x.org', []);
  const [squatter, owner] = [newKeys(), newKeys()];
  const isOwners = ({ get }: Directory) => get('x.org')?.keys.ed === owner.nodeId;

  const open = new Directory({ path: newPath(), keyShownBy: async () => owner.nodeId, log });
  for (const keys of [squatter, owner]) open.upsert(recordOf(keys));
  await until(() => isOwners(open));
  open.upsert(recordOf(squatter));
  assert.equal(await open.keyOf('x.org'), owner.nodeId);
  assert.ok(isOwners(open));

  for (const keyOverHttp of [async () => owner.nodeId, async () => squatter.nodeId]) {
    const plain = new Directory({ path: newPath(), keyShownBy: async () => undefined, keyOverHttp, log });
    plain.upsert(recordOf(owner));
    const isConfirmed = (await keyOverHttp()) === owner.nodeId;
    assert.equal(await plain.keyOf('x.org'), isConfirmed ? owner.nodeId : undefined);
  }

  const local = new Directory({ path: newPath(), log });
  local.upsert(recordOf(squatter));
  assert.equal(await local.keyOf('x.org'), squatter.nodeId);
  local.upsert(recordOf(owner));
  assert.equal(await local.keyOf('x.org'), undefined);
});

test('the first that holds a packet copies it, also when newcomers stand before it with empty hands', async () => {
  let hasIt = -1;
  const { healer, order, asked } = await healerAmong(4, ({ relayId }, path, msgIds) =>
    path === '/dd/put' ? { ok: true } : { present: order.indexOf(relayId) === hasIt ? msgIds : [] },
  );
  const puts = () => asked.splice(0).filter((line) => line.endsWith('/dd/put'));
  assert.equal((await healer(1, 3).healOnce()).backfilled, 2);
  assert.deepEqual(puts().sort(), [`${order[0]} /dd/put`, `${order[2]} /dd/put`].sort());
  hasIt = 0;
  assert.equal((await healer(1, 3).healOnce()).backfilled, 0);
  hasIt = -1;
  assert.equal((await healer(4, 3).healOnce()).backfilled, 3);
});

test('a surplus copy stays while there is room, and until every node that should have one shows it', async () => {
  for (const [maxBytes, others, dropped] of [
    [500, 'silent', 0],
    [500, 'empty', 0],
    [500, 'full', 1],
    [5000, 'full', 0],
  ] as const) {
    const answer = ({ relayId }: LiveNode, path: string, msgIds: string[]) => {
      const isFirst = relayId === order[0];
      if (others === 'silent' && isFirst) throw new Error('time-out');
      if (path === '/dd/put') return { ok: false };
      return { present: others === 'empty' && isFirst ? [] : msgIds };
    };
    const { healer, order, store } = await healerAmong(4, answer, undefined, maxBytes);
    assert.equal((await healer(4, 4).healOnce()).droppedSurplus, dropped, `${others} ${maxBytes}`);
    assert.equal(store.meta.size, 1 - dropped);
  }
});

test('a packet that a node will not take holds up no other', async () => {
  const bob = recipient();
  const [large, small] = [bob.packet(5000), bob.packet(50)];
  const sent: number[] = [];
  const { healer, store } = await healerAmong(
    1,
    (_, path) => ({ ok: path === '/dd/put' }),
    ({ body }) => {
      if (body === undefined || typeof body === 'string') return;
      sent.push((body as Uint8Array).length);
      if (sent.at(-1) === 5000) throw new Error('connection closed');
    },
  );
  for (const packet of [large, small]) await store.put(packet);
  assert.equal((await healer(0, 2).healOnce()).backfilled, 2);
  assert.deepEqual(sent, [50, 316, 5000]);
});

test('refused copies are not counted, and a node gets the work that it asks for', async () => {
  const { healer, asked } = await healerAmong(1, (_, path) => {
    if (path === '/dd/health') return { powBits: 3 };
    return path === '/dd/put' && !asked.includes('n0 /dd/health') && !asked.includes('n1 /dd/health')
      ? { ok: false, reason: 'pow' }
      : { ok: path === '/dd/put' };
  });
  assert.equal((await healer(0, 2).healOnce()).backfilled, 1);
  const { healer: refusedHealer } = await healerAmong(1, () => ({ ok: false, reason: 'store-full' }));
  assert.equal((await refusedHealer(0, 2).healOnce()).backfilled, 0);
});

test('another node can forge no confirmation', async () => {
  const eve = recipient();
  const { healer, store } = await healerAmong(1, (_, __, msgIds) => ({
    acked: msgIds,
    ackRecs: Object.fromEntries(msgIds.map((msgId) => [msgId, eve.ackOf(msgId)])),
  }));
  assert.equal((await healer(0, 2).healOnce()).droppedAck, 0);
  assert.equal(store.meta.size, 1);
});
