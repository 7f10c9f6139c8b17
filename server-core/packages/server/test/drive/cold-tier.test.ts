import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { startHubNode } from '../../../deaddrop/test/drive/hub-node.ts';
import { coldKeyFrom, openChunk, sealChunk } from '../../src/cold-tier/index.ts';
import { startWithDrive } from './with-drive.ts';

const HOUR = 3_600_000;
const MIB = 1024 ** 2;

type Server = Awaited<ReturnType<typeof startWithDrive>>;

async function read({ storage }: Server, id: string, start = 0, length?: number): Promise<Buffer> {
  const reader = await storage.openBlob(id);
  assert.ok(reader, `${id} is there`);
  const bytes = Buffer.alloc(length ?? reader.bytes - start);
  for (let at = 0; at < bytes.length; ) at += await reader.read(bytes.subarray(at), start + at);
  await reader.close();
  return bytes;
}

/** Two copies of everything: less keeps the local file. */
async function nodeWithDrives(t: Parameters<typeof startHubNode>[0]) {
  const node = await startHubNode(t);
  for (const zone of ['a', 'b']) await node.worker({ zone });
  return node;
}

async function begin(t: Parameters<typeof startHubNode>[0]) {
  const node = await nodeWithDrives(t);
  const server = await startWithDrive(t, [node.url]);
  server.clock.now = Date.now();
  return { node, server, tier: server.coldTier, storage: server.storage };
}

test('a chunk opens under the key that sealed it, unchanged, and no other way', () => {
  const key = coldKeyFrom(randomBytes(32));
  const { n, ct } = sealChunk(key, randomBytes(5000));
  assert.deepEqual([ct.length, n.length], [5016, 24]);
  assert.equal(openChunk(key, n, ct).length, 5000);
  assert.throws(() => openChunk(coldKeyFrom(randomBytes(32)), n, ct));
  ct[7] = (ct[7] ?? 0) ^ 1;
  assert.throws(() => openChunk(key, n, ct));
});

test('files leave an hour after their upload, are read while cold, and go from the fleet when deleted', async (t) => {
  const { node, server, tier, storage } = await begin(t);
  const film = randomBytes(5 * MIB + 100);
  const small = Array.from({ length: 30 }, () => randomBytes(100_000));
  storage.putRaw('film', film);
  for (const [index, bytes] of small.entries()) storage.putRaw(`small${index}`, bytes);
  server.clock.now += HOUR - 1;
  assert.partialDeepStrictEqual(await tier.run(), { moved: 0, groupPending: 0 });
  server.clock.now += 60_000;
  // One full pack of twenty; the other ten wait.
  assert.partialDeepStrictEqual(await tier.run(), { moved: 21, failed: 0, groupPending: 10 });
  server.clock.now += HOUR;
  assert.partialDeepStrictEqual(await tier.run(), { moved: 10, groupPending: 0 });
  assert.deepEqual([storage.totalBytes(), tier.state().packs], [0, 2]);

  assert.deepEqual(await read(server, 'film', 4 * MIB - 5, 10), film.subarray(4 * MIB - 5, 4 * MIB + 5));
  const [one, two] = await Promise.all([read(server, 'film'), read(server, 'film')]);
  assert.ok(film.equals(one) && film.equals(two));
  for (const [index, bytes] of small.entries()) assert.deepEqual(await read(server, `small${index}`), bytes);
  await storage.ensureLocal('film');

  server.clock.now += 2 * HOUR;
  await tier.run();
  assert.equal(storage.isLocal('film'), true, 'read a while ago');
  server.clock.now += 5 * HOUR;
  await tier.run();
  assert.equal(storage.isLocal('film'), false);

  storage.remove('film');
  for (let index = 0; index < 15; index++) storage.remove(`small${index}`);
  await tier.run();
  // The pack that was mostly gone has been made anew, and the old one released with the film.
  assert.equal(tier.state().repacked, 1);
  await tier.run();
  assert.deepEqual([tier.state().deleteQueue, (await node.hub.health()).chunks.total], [0, 2]);
  for (let index = 15; index < 30; index++)
    assert.deepEqual(await read(server, `small${index}`), small[index]);
});
