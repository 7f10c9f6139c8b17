import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import {
  cpSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { MIB } from '@tarvesk/basics';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { DRIVE_TARGET, signRequest } from '@tarvesk/network';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { Backstop } from '../../src/drive/chunks/backstop.ts';
import { Catalog } from '../../src/drive/records/catalog.ts';
import { chunkOf } from '../../src/drive/types.ts';
import { ask, idOf, put, startHubNode, until } from './hub-node.ts';
import type { FakeWorker, Frame } from './worker.ts';

const ALICE = 'alice:x.org';

/** A homeserver that posts signed lists. Older ones don't tell under which key. */
function homeserver(domain: string, { isKeyTold = true } = {}) {
  const { privateKey, publicKey } = ed25519Pair();
  const key = bytesToHex(publicKey);
  const headers = { 'x-drive-owner': `srv:${domain}`, ...(isKeyTold && { 'x-drive-key': key }) };
  const signer = { origin: domain, audience: DRIVE_TARGET, privateKey };
  const signed = (path: string, body: Record<string, unknown>) => ({
    ...body,
    _fsig: signRequest({ path: `/drive/${path}`, body }, { ...signer, now: Date.now() }),
  });
  return {
    key,
    signed,
    put: (url: string, bytes: Buffer) =>
      ask(url, 'put', { method: 'PUT', body: new Uint8Array(bytes), headers }),
    usage: async (url: string) => (await ask(url, 'usage', { headers })).body.bytes,
    async post(url: string, path: string, body: object) {
      const answer = await ask(url, path, { method: 'POST', headers, body: JSON.stringify(body) });
      return answer.status === 200 ? answer.body.deleted : answer.status;
    },
  };
}

test('a chunk goes to the backstop and to drives in different zones, and comes back', async (t) => {
  const node = await startHubNode(t);
  for (const zone of ['a', 'a', 'b', 'c']) await node.worker({ zone });
  const bytes = randomBytes(100_000);
  const { status, body } = await put(node.url, bytes, ALICE);
  assert.equal(status, 200);
  assert.deepEqual([body.id, body.stored, body.placed, body.local], [idOf(bytes), 4, 3, true]);
  const reply = await fetch(`${node.url}/drive/get/${idOf(bytes)}`);
  assert.deepEqual(Buffer.from(await reply.arrayBuffer()), bytes);
  const health = await node.hub.health();
  assert.deepEqual(health.chunks, { total: 1, clean: 1, waiting: 0, degraded: 0, recovering: 0, lost: 0 });
  assert.deepEqual(health.geo, { zones: 3, singleZone: 0 });
});

test('bodies, ids and owners that are none are refused before anything is touched', async (t) => {
  const node = await startHubNode(t, { hasBackstop: false });
  for (const [method, path, body, status, reason] of [
    ['PUT', 'put', '', 400, 'empty'],
    ['GET', 'get/..%2fdrive-attr', undefined, 404, 'not-found'],
    ['GET', `get/${'0'.repeat(64)}`, undefined, 404, 'not-found'],
    ['POST', 'replicate', '{}', 400, 'bad-req'],
    ['POST', 'pull', '{"id":"x","from":[]}', 400, 'bad-req'],
    ['POST', 'delete', '{"ids":[]}', 400, 'no-owner'],
    ['POST', 'delete-replica', 'no json', 400, 'bad-req'],
  ] as const) {
    const answer = await ask(node.url, path, { method, ...(body !== undefined && { body }) });
    assert.deepEqual([answer.status, answer.body.reason], [status, reason], path);
  }
  const headers = { 'x-drive-owner': 'a'.repeat(321) };
  for (const [path, method, body] of [
    ['put', 'PUT', 'x'],
    ['reconcile', 'POST', '{"keep":[]}'],
    ['delete', 'POST', '{"ids":[]}'],
  ] as const)
    assert.equal((await ask(node.url, path, { method, headers, body })).status, 400, path);
  const unstored = await put(node.url, randomBytes(10), ALICE);
  assert.deepEqual([unstored.status, unstored.body.ok, unstored.body.stored], [503, false, 0]);
  assert.equal((await node.hub.health()).chunks.total, 0, 'what nobody stored is not counted as lost');
  await assert.rejects(put(node.url, randomBytes(8_392_705), ALICE));
});

test('of a chunk that could not be recorded nothing stays on the drives, nor on its owner’s account', async (t) => {
  const node = await startHubNode(t, { hasBackstop: false });
  const drive = await node.worker();
  const [known, refused] = [randomBytes(100), randomBytes(100)];
  assert.equal((await put(node.url, known, ALICE)).status, 200);
  // As on a full disk.
  const records = new DatabaseSync(join(node.dir, 'drive-attr.db'));
  records.exec(`CREATE TRIGGER full BEFORE INSERT ON records BEGIN SELECT RAISE(FAIL, 'full'); END`);
  records.close();
  for (const bytes of [known, refused]) {
    const { status, body } = await put(node.url, bytes, ALICE);
    assert.deepEqual([status, body.reason], [503, 'not-recorded']);
  }
  await until(() => drive.chunks.get(idOf(refused)) === undefined);
  assert.ok(drive.chunks.get(idOf(known)));
  assert.equal(node.hub.usage(ALICE), 100);
});

test('a node that was killed knows everything that it confirmed', async (t) => {
  const node = await startHubNode(t);
  const { driveId } = await node.worker();
  const chunks = Array.from({ length: 50 }, () => randomBytes(2000));
  const last = await Promise.all(chunks.map((bytes) => put(node.url, bytes, '__proto__')));
  assert.ok(last.every(({ body }) => body.ok === true));
  // The disk as it was at this moment.
  const dir = mkdtempSync(join(tmpdir(), 'drive-hub-'));
  cpSync(node.dir, dir, { recursive: true });
  const catalog = new Catalog(join(dir, 'drive-catalog.db'), () => {});
  for (const bytes of chunks) assert.deepEqual(catalog.get(idOf(bytes))?.targets, [driveId]);
  await catalog.close();

  const again = await startHubNode(t, { dir });
  assert.equal(again.hub.usage('__proto__'), 100_000);
  assert.equal((await again.hub.health()).chunks.total, 50);
  for (const bytes of chunks) assert.deepEqual(await again.hub.get(idOf(bytes)), bytes);
  await again.hub.release('__proto__', chunks.slice(1).map(idOf));
  await again.stop();

  const third = await startHubNode(t, { dir });
  assert.equal(third.hub.usage('__proto__'), 2000);
  assert.equal((await third.hub.health()).chunks.total, 1);
});

test('records in the files of earlier releases are taken over, again after an update was undone', async (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'drive-hub-'));
  const [first, logged, gone, later] = Array.from({ length: 4 }, () => idOf(randomBytes(9)));
  const drive = 'ab'.repeat(32);
  const write = (name: string, lines: string[]) => writeFileSync(join(dir, name), lines.join('\n'));
  write('drive-attr.json', [
    '{"v":1,"chunks":{',
    `"${first}":{"size":10,"owners":{"${ALICE}":2}},`,
    `"${gone}":{"size":5,"owners":{"${ALICE}":1}}`,
    '}}',
  ]);
  write('drive-attr.json.log-2', [
    `["${logged}",{"size":30,"owners":{"${ALICE}":1}}]`,
    `["${gone}",null]`,
    `["${later}",{"si`,
  ]);
  write('drive-catalog.json', [`{"v":2,"d":["${drive}"],"c":{`, `"${first}":[10,[0],{}]`, '}}']);
  const node = await startHubNode(t, { dir });
  assert.equal(node.hub.usage(ALICE), 40);
  await node.hub.release(ALICE, [String(logged)]);
  await node.stop();
  const catalog = new Catalog(join(dir, 'drive-catalog.db'), () => {});
  assert.deepEqual(catalog.get(String(first))?.targets, [drive]);
  await catalog.close();

  const again = await startHubNode(t, { dir });
  assert.equal(again.hub.usage(ALICE), 10, 'what was deleted since stays so');
  await again.stop();
  // The folder is copied, which gives every file another time.
  const copied = mkdtempSync(join(tmpdir(), 'drive-hub-'));
  cpSync(dir, copied, { recursive: true });
  for (const name of readdirSync(copied)) utimesSync(join(copied, name), new Date(), Date.now() / 1000 + 90);
  const moved = await startHubNode(t, { dir: copied });
  assert.equal(moved.hub.usage(ALICE), 10);
  await moved.stop();
  const kept = new DatabaseSync(join(copied, 'drive-attr.db'), { readOnly: true });
  const times = readdirSync(copied).filter((name) => name.startsWith('drive-attr.json'));
  const latest = Math.max(...times.map((name) => statSync(join(copied, name)).mtimeMs));
  const { user_version: mark } = kept.prepare('PRAGMA user_version').get() ?? {};
  assert.equal(mark, Math.floor(latest / 1000) % 2 ** 31, 'the release before takes them for known');
  kept.close();
  // While the update was undone, one chunk came and another went.
  write('drive-attr.json.log-3', [
    `["${later}",{"size":7,"owners":{"${ALICE}":1}}]`,
    `["${first}",null]`,
    `["${logged}",{"size":30,"owners":{"${ALICE}":1}}]`,
  ]);
  const third = await startHubNode(t, { dir });
  assert.equal(third.hub.usage(ALICE), 37);
  await third.stop();
  write('drive-attr.json', ['{"v":1,"chunks":{', `"${later}":{"size":7,"owners":{"${ALICE}":1}}`, '}}']);
  for (const log of [2, 3]) rmSync(join(dir, `drive-attr.json.log-${log}`));
  const rewritten = await startHubNode(t, { dir });
  assert.equal(rewritten.hub.usage(ALICE), 7);

  // The oldest releases wrote all in one line.
  const oldest = mkdtempSync(join(tmpdir(), 'drive-hub-'));
  const attribution = { v: 1, chunks: { [String(first)]: { size: 10, owners: { [ALICE]: 1 } } } };
  writeFileSync(join(oldest, 'drive-attr.json'), JSON.stringify(attribution));
  const records = { v: 2, d: [drive], c: { [String(first)]: [10, [0], { 0: 5 }] } };
  writeFileSync(join(oldest, 'drive-catalog.json'), JSON.stringify(records));
  const fourth = await startHubNode(t, { dir: oldest });
  assert.equal(fourth.hub.usage(ALICE), 10);
  await fourth.stop();
  const former = new Catalog(join(oldest, 'drive-catalog.db'), () => {});
  assert.deepEqual(former.get(String(first))?.targets, [drive]);
  await former.close();
});

test('rotten and cut copies reach no reader, and are replaced', async (t) => {
  const node = await startHubNode(t, { rf: 2 });
  const rotten = await node.worker({
    zone: 'a',
    tamper: (answer) => (answer.t === 'get-res' ? { ...answer, data: 'AAAA' } : answer),
  });
  const sound = await node.worker({ zone: 'b' });
  const bytes = randomBytes(5000);
  const id = idOf(bytes);
  await put(node.url, bytes, ALICE);
  truncateSync(join(node.dir, 'drive-local', `${id}.bin`), 100);
  assert.deepEqual(await node.hub.get(id), bytes);
  assert.deepEqual(readdirSync(join(node.dir, 'drive-local')), [], 'the cut file is gone');

  // Another upload repairs a damaged file.
  writeFileSync(join(node.dir, 'drive-local', `${id}.bin`), 'rotten');
  await put(node.url, bytes, ALICE);
  assert.deepEqual(readFileSync(join(node.dir, 'drive-local', `${id}.bin`)), bytes);
  assert.ok(rotten.chunks.get(id) && sound.chunks.get(id));
});

test('a put at the moment of a removal is not confirmed and then erased', async (t) => {
  const dir = emptyFolder(t);
  const backstop = new Backstop(dir, 0, () => {});
  const chunk = chunkOf(randomBytes(100));
  await backstop.put(chunk);
  const [, isStored] = await Promise.all([backstop.delete(chunk.id), backstop.put(chunk)]);
  assert.deepEqual([isStored, backstop.has(chunk.id), backstop.count], [true, true, 1]);
});

test('a copy that was confirmed too late does not stay on its drive for ever', async (t) => {
  const node = await startHubNode(t, { rf: 1, timing: { REQ_TIMEOUT: 100 } });
  const slow = await node.worker({ tamper: (answer) => (answer.t === 'put-ok' ? undefined : answer) });
  const bytes = randomBytes(100);
  assert.equal((await put(node.url, bytes, ALICE)).body.placed, 0);
  assert.ok(slow.chunks.get(idOf(bytes)));
  const other = await node.worker();
  await until(async () => {
    await node.hub.heal();
    return slow.chunks.get(idOf(bytes)) === undefined;
  });
  assert.ok(other.chunks.get(idOf(bytes)));
});

test('a clock that was ahead for a while keeps no drive from being replaced', async (t) => {
  const { hub, url, worker } = await startHubNode(t, { rf: 2, graceMs: 60_000, hasBackstop: false });
  const drives = [await worker({ zone: 'a' }), await worker({ zone: 'b' }), await worker({ zone: 'c' })];
  const bytes = randomBytes(100);
  await put(url, bytes, ALICE);
  const now = Date.now;
  const clock = t.mock.method(Date, 'now', () => now() + 30 * 24 * 3_600_000);
  await hub.heal();
  await hub.health();
  clock.mock.restore();
  await hub.heal();
  const holders = () => drives.filter(({ chunks }) => chunks.get(idOf(bytes)));
  await holders()[0]?.stop();
  await until(async () => (await hub.health()).fleetDrives === 2);
  t.mock.method(Date, 'now', () => now() + 61_000);
  await hub.heal();
  assert.equal(holders().length, 3);
});

test('a drive that does not answer makes a chunk neither lost nor slow to read', async (t) => {
  const timing = { REQ_TIMEOUT: 2000, HAVE_TIMEOUT: 1000, NEXT_HOLDER_MS: 50 };
  const node = await startHubNode(t, { hasBackstop: false, timing, rf: 1 });
  let isSilent = false;
  const holder = await node.worker({ tamper: (answer) => (isSilent ? undefined : answer) });
  const bytes = randomBytes(100);
  await put(node.url, bytes, ALICE);
  isSilent = true;
  assert.equal((await ask(node.url, `get/${idOf(bytes)}`)).status, 503);
  const other = await node.worker();
  other.chunks.set(idOf(bytes), bytes);
  assert.deepEqual(await node.hub.get(idOf(bytes)), bytes);
  assert.ok(holder.chunks.get(idOf(bytes)));
});

test('what a drive alone has is read and copied also over a slow line', async (t) => {
  const node = await startHubNode(t, { hasBackstop: false, rf: 2, timing: { REQ_TIMEOUT: 500 } });
  let line = Promise.resolve();
  const slow: FakeWorker = await node.worker({
    tamper(answer, asked) {
      if (asked.t !== 'get') return answer;
      line = line.then(() => wait(50)).then(() => slow.send(answer));
      return undefined;
    },
  });
  const chunks = Array.from({ length: 30 }, () => randomBytes(MIB / 2));
  for (const bytes of chunks) await put(node.url, bytes, ALICE);
  let unread = chunks;
  for (let round = 0; round < 10 && unread.length > 0; round++) {
    const read = await Promise.all(unread.map((bytes) => node.hub.get(idOf(bytes)).catch(() => undefined)));
    unread = unread.filter((_, at) => !read[at]);
  }
  assert.equal(unread.length, 0, 'asked for all at once, again and again');
  const others = await Promise.all(Array.from({ length: 8 }, () => node.worker()));
  await node.hub.heal();
  const isCopied = (bytes: Buffer) => others.some((drive) => drive.chunks.get(idOf(bytes)));
  assert.ok(chunks.every(isCopied));
});

test('copies are made from other drives once one has let a read time out', async (t) => {
  const node = await startHubNode(t, { hasBackstop: false, rf: 3, timing: { PULL_TIMEOUT: 200 } });
  let asked = 0;
  const tamper = (answer: Frame, { t }: Frame) => (t === 'get' && ++asked ? undefined : answer);
  await Promise.all([node.worker({ tamper }), node.worker()]);
  const chunks = Array.from({ length: 40 }, () => randomBytes(100));
  for (const bytes of chunks) await put(node.url, bytes, ALICE);
  const other = await node.worker();
  await node.hub.heal();
  assert.ok(chunks.every((bytes) => other.chunks.get(idOf(bytes))));
  assert.ok(asked <= 4, `asked ${asked} times`);
});

test('all drives are asked for a chunk only when its caller has had his turn and is still there', async (t) => {
  const node = await startHubNode(t);
  const asked: unknown[] = [];
  await node.worker({
    tamper(answer, frame) {
      if (frame.t === 'have') asked.push(frame.id);
      return answer;
    },
  });
  const bytes = randomBytes(100);
  await put(node.url, bytes, ALICE);
  const gone = () => Promise.reject(new Error('gone'));
  assert.deepEqual(await node.hub.get(idOf(bytes), gone), bytes);
  const unknown = idOf(randomBytes(100));
  await assert.rejects(node.hub.get(unknown, gone), /gone/);
  assert.deepEqual(asked, []);
  assert.equal((await ask(node.url, `get/${unknown}`)).status, 404);
  assert.deepEqual(asked, [unknown]);
});

test('owners hold counted references; the last one gone, the chunk is erased everywhere', async (t) => {
  const node = await startHubNode(t);
  const drive = await node.worker();
  const bytes = randomBytes(1000);
  const id = idOf(bytes);
  const owners = [ALICE, ALICE, 'bob:x.org', 'constructor'];
  for (const owner of owners) await put(node.url, bytes, owner);
  assert.equal(node.hub.usage(ALICE), 1000, 'counted once');
  const release = (owner: string) => node.hub.release(owner, [id, id.toUpperCase()]);
  assert.deepEqual(await release('mallory:x.org'), { released: 0, deleted: 0, freed: 0 });
  assert.deepEqual(await release(ALICE), { released: 1, deleted: 0, freed: 0 });
  assert.deepEqual(await release(ALICE), { released: 1, deleted: 0, freed: 1000 });
  await release('bob:x.org');
  assert.ok(drive.chunks.get(id));
  assert.equal((await release('constructor')).deleted, 1);
  await until(
    () => drive.chunks.get(id) === undefined && readdirSync(join(node.dir, 'drive-local')).length === 0,
  );
  // A chunk that is given back and uploaded again at the same moment stays.
  await put(node.url, bytes, ALICE);
  const [released, stored] = await Promise.all([node.hub.release(ALICE, [id]), put(node.url, bytes, ALICE)]);
  assert.equal(released.released, 1);
  assert.equal(stored.body.ok, true);
  await until(() => drive.chunks.get(id) !== undefined);
  assert.deepEqual(await node.hub.get(id), bytes);
});

test('what was given back leaves every disk, also when the node stops right after its answer', async (t) => {
  const parent = emptyFolder(t);
  const drives = ['a', 'b'].map((zone) => ({ zone, dir: join(parent, zone) }));
  const chunks = Array.from({ length: 300 }, () => randomBytes(1000));
  const node = await startHubNode(t, { dir: join(parent, 'node') });
  for (const drive of drives) await node.worker(drive);
  await Promise.all(chunks.map((bytes) => put(node.url, bytes, ALICE)));
  const { deleted } = await node.hub.release(ALICE, chunks.map(idOf));
  assert.equal(deleted, 300);
  await node.stop();

  const again = await startHubNode(t, { dir: join(parent, 'node'), timing: { HEAL_MS: 50 } });
  const [first, second] = drives;
  await again.worker(first);
  const kept = randomBytes(10);
  await put(again.url, kept, ALICE);
  await again.worker(second);
  const files = (folder: string, end: string) =>
    readdirSync(join(parent, folder)).filter((name) => name.endsWith(end)).length;
  await until(() => files('a', '.chunk') === 1 && files('b', '.chunk') <= 1);
  await until(() => files('node/drive-local', '.bin') === 1);
  assert.deepEqual(await again.hub.get(idOf(kept)), kept);
  await again.stop();
});

test('a clean-up spares what another device is just storing', async (t) => {
  const node = await startHubNode(t);
  const [old, fresh] = [randomBytes(10), randomBytes(11)];
  await put(node.url, old, ALICE);
  await new Promise((resolve) => setTimeout(resolve, 5));
  const askedAt = Date.now();
  await put(node.url, fresh, ALICE);
  const careful = await node.hub.reconcile(ALICE, new Set(), { askedAt, graceSec: 86_400 });
  assert.equal(careful.deleted, 0);
  const plain = await node.hub.reconcile(ALICE, new Set(), { askedAt });
  assert.equal(plain.deleted, 1);
  assert.ok(await node.hub.have(idOf(fresh)));
});

test('a clean-up spares what was just stored on drives alone, also after a restart', async (t) => {
  const node = await startHubNode(t, { hasBackstop: false });
  await node.worker();
  const bytes = randomBytes(10);
  await put(node.url, bytes, ALICE);
  await node.stop();
  const { hub } = await startHubNode(t, { dir: node.dir, hasBackstop: false });
  const clean = (graceSec: number) => hub.reconcile(ALICE, new Set(), { askedAt: Date.now() + 1, graceSec });
  assert.equal((await clean(86_400)).deleted, 0);
  assert.equal((await clean(0)).deleted, 1);
});

test('nobody clears away chunks while it is unknown whose they are', async (t) => {
  const node = await startHubNode(t);
  const bytes = randomBytes(100);
  await put(node.url, bytes, ALICE);
  await put(node.url, randomBytes(50), '');
  assert.deepEqual(await node.hub.gcUnclaimed(), { ok: true, scanned: 2, removed: 0, freed: 0 });
  assert.deepEqual(await node.hub.gcUnclaimed(0), { ok: true, scanned: 2, removed: 1, freed: 50 });
  await node.hub.close();
  const dir = mkdtempSync(join(tmpdir(), 'drive-hub-'));
  cpSync(node.dir, dir, { recursive: true });
  truncateSync(join(dir, 'drive-attr.db'), 5000);
  const again = await startHubNode(t, { dir });
  assert.deepEqual(await again.hub.gcUnclaimed(0), { ok: false, reason: 'attribution-damaged' });
  assert.ok(await again.hub.have(idOf(bytes)));
});

test('a homeserver must sign what it says of its chunks', async (t) => {
  const server = homeserver('x.org', { isKeyTold: false });
  const serverKey = (domain: string) => (domain === 'x.org' ? server.key : undefined);
  const { url } = await startHubNode(t, { serverKey });
  await server.put(url, randomBytes(10));
  const body = { keep: [], owner: 'srv:x.org' };
  assert.equal(await server.post(url, 'reconcile', body), 403);
  assert.equal(await server.post(url, 'reconcile', server.signed('delete', body)), 403);
  assert.equal(await server.post(url, 'reconcile', server.signed('reconcile', body)), 1);
});

test('a request to delete counts for the owner whom it names', async (t) => {
  const server = homeserver('x.org');
  const { url } = await startHubNode(t);
  await server.put(url, randomBytes(10));
  const of = (owner?: string) => server.signed('reconcile', { keep: [], ...(owner && { owner }) });
  assert.equal(await server.post(url, 'reconcile', of('mallory:x.org')), 403);
  assert.equal(await server.post(url, 'reconcile', of('srv:x.org')), 1);
  await server.put(url, randomBytes(10));
  assert.equal(await server.post(url, 'reconcile', of()), 1, 'from an older homeserver');
});

test('a full backstop takes no more, and a chunk that is there already stays', async (t) => {
  const backstop = new Backstop(emptyFolder(t), 10, () => {});
  const kept = chunkOf(randomBytes(8));
  const puts = [kept, chunkOf(randomBytes(3)), kept, chunkOf(randomBytes(2))];
  const taken = [];
  for (const chunk of puts) taken.push(await backstop.put(chunk));
  assert.deepEqual([taken, backstop.bytes, backstop.count], [[true, false, true, true], 10, 2]);
});

test('nobody gives back chunks that came under another key, whatever he is taken for', async (t) => {
  const keys = new Map<string, string>();
  const { url } = await startHubNode(t, { serverKey: (domain) => keys.get(domain) });
  const [server, thief] = [homeserver('new.org'), homeserver('new.org')];
  const [kept, older] = [randomBytes(100), randomBytes(10)];
  await server.put(url, kept);
  await put(url, older, 'srv:new.org');
  const clear = (by: typeof server) =>
    by.post(url, 'reconcile', by.signed('reconcile', { keep: [], owner: 'srv:new.org' }));

  assert.equal(await thief.post(url, 'delete', { ids: [idOf(kept)] }), 403, 'an unknown domain');
  assert.equal(await clear(thief), 0);
  keys.set('new.org', thief.key);
  assert.equal(await clear(thief), 1, 'only what came without a key');
  keys.clear();
  assert.equal(await server.usage(url), 100);
  assert.equal(await clear(server), 1, 'known to nobody');
  assert.equal(await server.usage(url), 0);
});
