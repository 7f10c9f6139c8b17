import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { bytesToHex, randomHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { signText } from '@tarvesk/network';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { listen, serve } from '../../../../../tests/ports.ts';
import type { FleetNode } from '../../src/drive/fleet/fleet.ts';
import { createNotary } from '../../src/drive/inheritance/notes.ts';
import { Catalog } from '../../src/drive/records/catalog.ts';
import { HeldForOthers } from '../../src/drive/records/held-for-others.ts';
import { ask, asPeer, idOf, put, startHubNode, until } from './hub-node.ts';

/** A registered node that says yes to everything, keeps nothing, and claims whatever drives it is told to. */
async function startLiar(t: TestContext) {
  const drives: object[] = [];
  const asked: unknown[] = [];
  const answer: { driveId?: string } = {};
  const url = await serve(t, (request, response) => {
    request.resume();
    asked.push(request.url);
    response.end(JSON.stringify({ ok: true, has: true, endpoint: peer.endpoint, drives, ...answer }));
  });
  const peer = asPeer({ nodeId: 'ee'.repeat(32), url });
  return { peer, drives, asked, answer };
}

/** Signs notes as the coordinator of chunks that `owners` need. */
function notaryOf(owners: readonly string[]) {
  const { privateKey, publicKey } = ed25519Pair();
  const nodeId = bytesToHex(publicKey);
  const options = { nodeId, publicUrl: '', sign: (text: string) => signText(privateKey, text) };
  return { nodeId, ...createNotary(options, { ownersOf: () => [...owners] }) };
}

const elsewhere = (...drives: string[]) => drives.map((id) => ({ id, local: false }));

test('an order to delete one copy deletes no other, whoever passes it on', async (t) => {
  const { hub, worker } = await startHubNode(t, { hasBackstop: false });
  const { driveId, chunks } = await worker();
  const bytes = randomBytes(100);
  const id = idOf(bytes);
  const { keep, drop } = notaryOf(['alice:x.org']);
  const other = randomHex(32);
  await hub.acceptReplica(id, bytes, driveId, keep(id, elsewhere(driveId, other)));
  for (const named of [driveId, undefined]) await hub.deleteReplica(id, named, drop(id, other));
  await hub.audit(id, 0, 1);
  assert.ok(chunks.get(id));
  assert.deepEqual(await hub.deleteReplica(id, driveId), { ok: false }, 'its note still stands');
  await hub.deleteReplica(id, driveId, drop(id, driveId));
  await until(() => !chunks.get(id));
});

test('a node that names other drives on and on makes no record grow without end', async (t) => {
  const path = join(emptyFolder(t), 'catalog.db');
  const catalog = new Catalog(path, () => {});
  const [id, ...drives] = Array.from({ length: 100 }, () => randomHex(32));
  catalog.set(String(id), { size: 1, targets: [] });
  for (const drive of drives) catalog.move(String(id), [], [drive]);
  catalog.doubt(String(id), drives.slice(-1));
  await catalog.close();
  const saved = new Catalog(path, () => {});
  const gone = saved.get(String(id))?.gone ?? new Map();
  await saved.close();
  assert.deepEqual([...gone.keys()], drives.slice(-64));
  assert.equal([...gone.values()].filter(({ isDoubtful }) => isDoubtful).length, 1);
});

test('a node that claims what a lost coordinator left can’t delete it, and keeps nobody from going on with it', async (t) => {
  const peers: FleetNode[] = [];
  const options = { peers: () => peers, rf: 2, hasBackstop: false, graceMs: 0 };
  const [gone, b, c] = [
    await startHubNode(t, options),
    await startHubNode(t, options),
    await startHubNode(t, options),
  ];
  const liar = await startLiar(t);
  const { nodeId, keep, drop } = notaryOf(['alice:x.org']);
  peers.push({ ...liar.peer, nodeId }, asPeer(b), asPeer(c));
  const holders = [
    { hub: b.hub, ...(await b.worker({ zone: 'b' })) },
    { hub: c.hub, ...(await c.worker({ zone: 'c' })) },
  ];
  await gone.hub.gossip();
  const bytes = randomBytes(100);
  const id = idOf(bytes);
  await put(gone.url, bytes, 'alice:x.org');
  const copies = () => holders.filter(({ chunks }) => chunks.get(id)).length;
  for (const { hub, driveId } of holders) {
    await hub.acceptReplica(id, bytes, driveId, keep(id, elsewhere(driveId)));
    await hub.inherit();
  }
  await gone.stop();
  const now = Date.now;
  t.mock.method(Date, 'now', () => now() + 25 * 3_600_000);
  for (const { hub } of holders) await hub.gossip();
  for (const { hub, driveId } of holders) {
    await hub.deleteReplica(id, driveId, drop(id, driveId));
    await hub.audit(id, 0, 1);
  }
  assert.equal(copies(), 2);
  for (const { hub } of holders) await hub.inherit();
  assert.equal(b.hub.usage('alice:x.org') + c.hub.usage('alice:x.org'), 100);
  // What the owner gives back is gone, whichever node has gone on with it.
  for (const { hub } of holders) await hub.release(['alice:x.org'], [id]);
  await until(() => copies() === 0);
});

test('a node that confirms copies and keeps none is found out, and the chunks are copied elsewhere', async (t) => {
  const liar = await startLiar(t);
  liar.drives.push({ driveId: randomHex(32), cap: 2 ** 40, used: 0, zone: 'far' });
  const peers: FleetNode[] = [liar.peer];
  const options = { peers: () => peers, rf: 2, graceMs: 0, timing: { HEALTH_CACHE_MS: 0 } };
  const node = await startHubNode(t, options);
  const honest = await startHubNode(t, options);
  await node.worker({ zone: 'here' });
  const chunks = Array.from({ length: 8 }, () => randomBytes(100));
  await node.hub.gossip();
  for (const bytes of chunks) assert.equal((await put(node.url, bytes, 'alice:x.org')).body.placed, 2);

  const other = await honest.worker({ zone: 'there' });
  peers.push(asPeer(honest));
  await node.hub.checkCopies();
  await node.hub.gossip();
  await until(async () => {
    await node.hub.heal();
    return chunks.every((bytes) => other.chunks.get(idOf(bytes)));
  });
  await node.hub.checkCopies();
  assert.equal((await node.hub.health()).chunks.clean, 8, 'an honest node has its copies');
});

test('a node that names somebody else’s drive for the copies it was to keep is the one found out', async (t) => {
  const liar = await startLiar(t);
  liar.drives.push({ driveId: randomHex(32), cap: 2 ** 50, used: 0, zone: 'far' });
  const peers: FleetNode[] = [liar.peer];
  const options = { peers: () => peers, rf: 2, graceMs: 0, timing: { HEALTH_CACHE_MS: 0 } };
  const node = await startHubNode(t, options);
  const honest = await startHubNode(t, options);
  peers.push(asPeer(honest));
  await node.worker({ zone: 'here' });
  const drive = await honest.worker({ zone: 'there', capacityGB: 0.001 });
  await node.hub.gossip();
  liar.answer.driveId = drive.driveId;
  const chunks = Array.from({ length: 8 }, () => randomBytes(100));
  for (const bytes of chunks) assert.equal((await put(node.url, bytes, 'alice:x.org')).body.placed, 2);
  await node.hub.checkCopies();
  await until(async () => {
    await node.hub.gossip();
    await node.hub.heal();
    return chunks.every((bytes) => drive.chunks.get(idOf(bytes)));
  });
});

test('a node that names a new drive for every copy is not sent the same chunk again and again', async (t) => {
  const liar = await startLiar(t);
  liar.drives.push({ driveId: randomHex(32), cap: 2 ** 50, used: 0, zone: 'far' });
  Object.defineProperty(liar.answer, 'driveId', { enumerable: true, get: () => randomHex(32) });
  const options = { peers: () => [liar.peer], rf: 2, graceMs: 0 };
  const node = await startHubNode(t, options);
  await node.worker({ zone: 'here' });
  await node.hub.gossip();
  await put(node.url, randomBytes(100), 'alice:x.org');
  for (let pass = 0; pass < 5; pass++) await node.hub.heal();
  assert.equal(liar.asked.filter((url) => url !== '/drive/gossip').length, 1);
});

test('a drive that confirms copies and keeps none is found out, and the chunks are copied elsewhere', async (t) => {
  const options = { hasBackstop: false, rf: 2, timing: { HEALTH_CACHE_MS: 0 } };
  const node = await startHubNode(t, options);
  const honest = await node.worker({ zone: 'a' });
  const liar = await node.worker({ zone: 'b' });
  const chunks = Array.from({ length: 8 }, () => randomBytes(100));
  for (const bytes of chunks) {
    assert.equal((await put(node.url, bytes, 'alice:x.org')).body.placed, 2);
    liar.chunks.delete(idOf(bytes));
  }
  const spare = await node.worker({ zone: 'b' });
  await until(async () => {
    await node.hub.checkCopies();
    await node.hub.heal();
    return chunks.every((bytes) => spare.chunks.get(idOf(bytes)));
  });
  assert.ok(chunks.every((bytes) => honest.chunks.get(idOf(bytes))));
  assert.deepEqual([...liar.chunks.ids()], []);
});

test('strangers can’t send a node whose address nobody has set to the programs beside it', async (t) => {
  const { peer, asked } = await startLiar(t);
  for (const [reach, isAsked] of [
    [{}, false],
    [{ named: () => ['http://127.0.0.1:9'] }, true],
  ] as const) {
    const { url, worker } = await startHubNode(t, { reach });
    await worker();
    const command = { id: randomHex(32), from: [peer.endpoint] };
    assert.equal((await ask(url, 'pull', { method: 'POST', body: JSON.stringify(command) })).body.ok, false);
    assert.equal(asked.length > 0, isAsked);
  }
});

test('a chunk that no drive takes is fetched once, however many sources a stranger names', async (t) => {
  const node = await startHubNode(t, { hasBackstop: false });
  await node.worker({ tamper: (answer, { id }) => (answer.t === 'put-ok' ? { t: 'put-err', id } : answer) });
  const bytes = randomBytes(1000);
  let asked = 0;
  const source = createServer((_, response) => {
    asked++;
    response.end(bytes);
  });
  const port = await listen(source);
  t.after(() => source.close());
  const from = ['127.0.0.1', 'localhost', '127.0.0.1'].map((host) => `http://${host}:${port}`);
  const command = { method: 'POST', body: JSON.stringify({ id: idOf(bytes), from }) };
  assert.equal((await ask(node.url, 'pull', command)).body.ok, false);
  assert.equal(asked, 1);
});

test('notes for others have a bound in all', async (t) => {
  const held = new HeldForOthers(join(emptyFolder(t), 'held.db'), () => {}, 2000);
  const note = { node: 'n', owners: [], drives: [], at: 1 };
  for (const chunkId of ['a', 'b', 'c', 'd']) held.keep(chunkId, note);
  assert.equal(held.hasRoomFor(note), false);
  held.remove('a', 'n');
  assert.equal(held.hasRoomFor(note), true);
  await held.close();
});

test('a node that answers late keeps nobody from putting anew what he has just given back', async (t) => {
  const late = Promise.withResolvers<void>();
  const drives = [{ driveId: randomHex(32), cap: 2 ** 50, used: 0 }];
  let orders = 0;
  const peer = await serve(t, async (request, response) => {
    await request.toArray();
    if (request.url === '/drive/delete-replica' && ++orders <= 16) await late.promise;
    response.end(JSON.stringify({ ok: true, drives }));
  });
  const { hub, url } = await startHubNode(t, {
    peers: () => [asPeer({ nodeId: 'ee'.repeat(32), url: peer })],
  });
  await hub.gossip();
  const chunks = Array.from({ length: 18 }, () => randomBytes(100));
  for (const bytes of chunks) await put(url, bytes, 'alice:x.org');
  await hub.release('alice:x.org', chunks.map(idOf));
  await until(() => orders === 16);
  assert.equal((await put(url, chunks[17] ?? randomBytes(1), 'alice:x.org')).status, 200);
  assert.equal(orders, 17);
  late.resolve();
});

test('a node that invents drives in many zones gets one copy of a chunk, not all', async (t) => {
  const liar = await startLiar(t);
  for (let n = 0; n < 50; n++)
    liar.drives.push({ driveId: randomBytes(32).toString('hex'), cap: 2 ** 50, used: 0, zone: `zone${n}` });
  const peers: FleetNode[] = [liar.peer];
  const honest = await Promise.all([1, 2].map(() => startHubNode(t, { peers: () => peers })));
  const drives = await Promise.all(honest.map((node, at) => node.worker({ zone: `home${at}` })));
  peers.push(...honest.map(asPeer));
  const [coordinator] = honest;
  assert.ok(coordinator);
  await coordinator.hub.gossip();
  for (let n = 0; n < 10; n++) {
    const bytes = randomBytes(100);
    assert.equal((await put(coordinator.url, bytes, 'alice:x.org')).body.placed, 3);
    for (const { chunks } of drives) assert.ok(chunks.get(idOf(bytes)));
  }
});

test('a node that names new drives each time fills no memory, and strangers can’t have it asked without end', async (t) => {
  const { peer, drives, asked } = await startLiar(t);
  const { hub, url } = await startHubNode(t, { peers: () => [peer] });
  for (let round = 0; round < 3; round++) {
    drives.splice(0, drives.length, ...Array.from({ length: 3000 }, () => ({ driveId: randomHex(32) })));
    await hub.gossip();
  }
  const hint = { method: 'POST', body: JSON.stringify({ endpoint: peer.endpoint, drives: [] }) };
  for (let n = 0; n < 20; n++) await ask(url, 'gossip', hint);
  assert.ok(asked.length < 10, `asked ${asked.length} times`);
  assert.equal((await hub.health()).fleetDrives, 2000);
});
