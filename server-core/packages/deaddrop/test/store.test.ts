import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { readdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { after, test } from 'node:test';
import { DAY_MS } from '@tarvesk/basics';
import { emptyFolder } from '../../../../tests/folder.ts';
import { Store } from '../src/store/store.ts';
import { type Packet, recipient } from './packets.ts';

const root = emptyFolder({ after });
let folders = 0;
const newFolder = () => join(root, String(++folders));
const filesIn = (folder: string) =>
  ['blobs', 'meta', 'acks'].flatMap((kind) =>
    readdirSync(join(folder, kind)).map((name) => `${kind}/${name}`),
  );

test('a packet waits until its recipient confirms it, and never comes back', async () => {
  const folder = newFolder();
  const bob = recipient();
  const packet = bob.packet();
  const { msgId } = packet;
  let store = new Store(folder);
  assert.deepEqual(await Promise.all([store.put(packet), store.put(packet)]), [
    { ok: true, stored: true },
    { ok: true, dup: true },
  ]);
  const elsewhere = await store.put({ ...packet, mailbox: recipient().mailbox });
  assert.deepEqual(elsewhere, { ok: false, reason: 'other-mailbox' }, 'its reader there would not find it');

  store = new Store(folder);
  assert.deepEqual(
    store.poll(bob.mailbox).map((item) => item.msgId),
    [msgId],
  );
  assert.deepEqual(await store.get(msgId), Buffer.from(packet.blob));
  const { pub, sig } = bob.ackOf(msgId);
  const eve = recipient().ackOf(msgId);
  assert.deepEqual(store.ack(msgId, pub, eve.sig), { ok: false, reason: 'bad-sig' });
  assert.deepEqual(store.ack(msgId, eve.pub, eve.sig), { ok: false, reason: 'not-your-mailbox' });
  assert.deepEqual(store.ack(msgId, pub, sig), { ok: true, deleted: true });

  store = new Store(folder);
  assert.deepEqual(store.ack(msgId, pub, 'x'), { ok: true, already: true });
  assert.deepEqual(await store.put(packet), { ok: true, stale: true });
  assert.deepEqual(store.have([msgId, '../x', null]), {
    acked: [msgId],
    present: [],
    ackRecs: { [msgId]: { pub, sig } },
  });
  assert.deepEqual(
    [store.poll(bob.mailbox), await store.get(msgId), store.stats().bytes],
    [[], undefined, 0],
  );
  assert.deepEqual(filesIn(folder), [`acks/${msgId}.json`]);
});

test('refusals come in their order', async () => {
  const limits = { maxBytes: 1000, maxPerMailboxBytes: 600, maxBlobBytes: 500 };
  const store = new Store(newFolder(), limits);
  const [ann, bob] = [recipient(), recipient()];
  const reasonOf = async (packet: Partial<Packet> & { from?: string }) => {
    const result = await store.put({ ...ann.packet(300), ...packet });
    return result.ok ? 'ok' : result.reason;
  };
  const wrong = 'ab'.repeat(32);
  for (const [packet, reason] of [
    [{ mailbox: '' }, 'bad-args'],
    [{ mailbox: 'm'.repeat(257) }, 'bad-args'],
    [{ blob: new Uint8Array() }, 'bad-args'],
    [{ ...ann.packet(501), msgId: wrong }, 'too-large'],
    [{ msgId: wrong }, 'bad-msgid'],
    [{}, 'ok'],
    [{}, 'ok'],
    [ann.packet(1), 'mailbox-quota'],
    [bob.packet(400), 'ok'],
    [bob.packet(1), 'store-full'],
  ] as const) {
    assert.equal(await reasonOf(packet), reason);
  }
});

test('one address may fill an empty store, in bytes and in number, and gives way to the next', async () => {
  const store = new Store(newFolder(), { maxBytes: 4000, maxEntries: 8 });
  const put = async (from: string, size = 10) => (await store.put({ ...recipient().packet(size), from })).ok;
  for (let n = 0; n < 8; n++) assert.equal(await put('a'), true);
  assert.deepEqual([await put('a'), await put('b'), await put('b', 1000)], [false, true, true]);
});

test('a small machine takes no more packets than its memory holds', () => {
  const url = new URL('../src/store/store.ts', import.meta.url);
  const script = `import { STORE_LIMITS } from '${url}'; console.log(STORE_LIMITS.maxEntries)`;
  const mostWith = (mib: number) =>
    Number(
      execFileSync(process.execPath, [`--max-old-space-size=${mib}`, '--input-type=module', '-e', script]),
    );
  assert.ok(mostWith(256) < 100_000);
  assert.equal(mostWith(2048), 200_000);
});

test('in a full store, and in a full mailbox, whoever has most gives way to those who have little', async () => {
  const folder = newFolder();
  const limits = { maxBytes: 4000, maxPerMailboxBytes: 1500 };
  let store = new Store(folder, limits);
  const put = async (from: string | undefined, packet = recipient().packet(500)) => {
    const result = await store.put({ ...packet, from });
    return result.ok || result.reason;
  };
  const oldest = recipient().packet(500);
  const bob = recipient();
  assert.equal(await put('a', oldest), true);
  for (const from of ['b', 'c', 'd']) assert.equal(await put(from, bob.packet(500)), true);
  assert.equal(await put('a', bob.packet(500)), 'mailbox-quota', 'each of them has as much there');
  const smallest = bob.packet(100);
  assert.equal(await put('e', smallest), true);
  assert.deepEqual([store.poll(bob.mailbox).length, store.stats().bytes], [3, 1600]);

  for (const from of ['a', 'b', 'c', 'd']) assert.equal(await put(from), true);
  assert.equal(await put('f'), true);
  assert.deepEqual([store.meta.has(oldest.msgId), store.stats().bytes], [false, 3600]);
  assert.equal(await put('node', oldest), 'gave-way', 'another node with a copy does not fill it again');

  // After a restart new senders still find room, and the smallest packet is still there.
  store.close();
  store = new Store(folder, limits);
  while (store.stats().bytes <= 3500) await put(undefined);
  for (const from of ['g', 'h', 'i', 'j', 'k', 'l'])
    assert.equal(await put(from, recipient().packet(400)), true);
  assert.ok(store.meta.has(smallest.msgId));
});

test('a flood in a mailbox, from however many addresses of a network, hides nobody else’s packets', async () => {
  // Each packet gets a time of its own: those of one millisecond may be listed in any order.
  let at = Date.now();
  const store = new Store(newFolder(), {}, () => ++at);
  const bob = recipient();
  const put = async (from: string | undefined) => {
    const packet = bob.packet();
    assert.equal((await store.put({ ...packet, from })).ok, true);
    return packet.msgId;
  };
  const flood = [];
  for (let n = 0; n < 300; n++) flood.push(await put(`2001:db8:1:${n % 30}::/64`));
  const others: string[] = [];
  for (let n = 0; n < 30; n++) others.push(await put(n % 2 ? '5.6.7.8' : undefined));
  const listed = store.poll(bob.mailbox).map(({ msgId }) => msgId);
  assert.deepEqual(new Set(listed.slice(0, 130)).intersection(new Set(others)), new Set(others));
  assert.deepEqual(
    listed.filter((msgId) => others.includes(msgId)),
    others,
    'in their order',
  );
  assert.deepEqual(listed.toSorted(), [...flood, ...others].sort());
  assert.equal(listed.at(-1), flood.at(-1), 'from which readers go on');
});

test('many addresses of one network are one flood, also after a restart', async () => {
  const folder = newFolder();
  const limits = { maxEntries: 20 };
  let store = new Store(folder, limits);
  const put = async (from: string) => {
    const packet = recipient().packet();
    assert.equal((await store.put({ ...packet, from })).ok, true);
    return packet.msgId;
  };
  const honest = [await put('5.6.7.8'), await put('5.6.7.8')];
  for (let n = 0; n < 18; n++) await put(`2001:db8:1:${n}::/64`);
  honest.push(await put('9.9.9.9'));
  store.close();
  store = new Store(folder, limits);
  honest.push(await put('9.8.7.6'));
  assert.deepEqual([honest.every((msgId) => store.meta.has(msgId)), store.meta.size], [true, 20]);
});

test('packets that were delivered never keep new ones out', async () => {
  const folder = newFolder();
  const store = new Store(folder, { maxEntries: 4 });
  const bob = recipient();
  for (let i = 0; i < 9; i++) {
    const packet = bob.packet();
    assert.equal((await store.put({ ...packet, from: 'a' })).ok, true);
    const { msgId, pub, sig } = bob.ackOf(packet.msgId);
    assert.deepEqual(store.ack(msgId, pub, sig), { ok: true, deleted: true });
  }
  assert.deepEqual([store.stats().blobs, store.stats().acks, filesIn(folder).length], [0, 4, 4]);
});

test('what is over goes: expired packets, those a month old whatever they ask for, and old ACKs', async () => {
  let now = 100 * DAY_MS;
  const folder = newFolder();
  const store = new Store(folder, {}, () => now);
  const bob = recipient();
  const [short, long, usual, confirmed] = [bob.packet(), bob.packet(), bob.packet(), bob.packet()];
  await store.put({ ...short, expiry: now + 5 });
  await store.put({ ...long, expiry: now + 1000 * DAY_MS });
  const strangers = bob.packet();
  await store.put({ ...strangers, expiry: now + 1000 * DAY_MS, from: 'a' });
  await store.put({ ...usual, epoch: Number.NaN, expiry: Number.POSITIVE_INFINITY });
  await store.put(confirmed);
  const { msgId, pub, sig } = bob.ackOf(confirmed.msgId);
  store.ack(msgId, pub, sig);
  assert.deepEqual(
    [store.meta.get(usual.msgId)?.epoch, store.meta.get(usual.msgId)?.expiry],
    [0, now + 7 * DAY_MS],
  );
  now += 5;
  assert.deepEqual(await store.sweep(), { delBlobs: 0, delAcks: 0 });
  now += 7 * DAY_MS;
  assert.deepEqual(await store.sweep(), { delBlobs: 3, delAcks: 1 });
  now += 23 * DAY_MS;
  assert.deepEqual(await store.sweep(), { delBlobs: 1, delAcks: 0 });
  assert.deepEqual(filesIn(folder), []);
});

test('a machine that starts without the time keeps its packets when it learns it', async () => {
  const folder = newFolder();
  let now = 100 * DAY_MS;
  const before = new Store(folder, {}, () => now);
  await before.put(recipient().packet());
  before.close();
  now = 0;
  const store = new Store(folder, {}, () => now);
  await store.sweep();
  now = 101 * DAY_MS;
  assert.deepEqual([await store.sweep(), store.stats().blobs], [{ delBlobs: 0, delAcks: 0 }, 1]);
});

test('a killed node keeps every packet that it confirmed, and nothing by halves', async () => {
  const folder = newFolder();
  const module = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);
  const script = `
    import { Store } from ${module('../src/store/store.ts')};
    import { recipient } from ${module('./packets.ts')};
    const store = new Store(${JSON.stringify(folder)});
    const bob = recipient();
    async function work() {
      for (;;) {
        const packet = bob.packet(3000);
        await store.put(packet);
        const { msgId, pub, sig } = bob.ackOf(packet.msgId);
        if (Math.random() < 0.5) console.log(msgId);
        else store.ack(msgId, pub, sig);
      }
    }
    for (let i = 0; i < 8; i++) work();`;
  const writer = spawn(process.execPath, ['--input-type=module', '-e', script]);
  const confirmed: string[] = [];
  for await (const line of createInterface({ input: writer.stdout })) {
    if (confirmed.push(line) === 200) writer.kill('SIGKILL');
  }
  // As a power cut, an interrupted `ack` and an interrupted `put` would leave them.
  const [first = ''] = confirmed;
  writeFileSync(join(folder, 'acks', `${first}.json`), '{}');
  writeFileSync(join(folder, 'blobs', `${'ab'.repeat(32)}.bin`), 'half');
  const [, second = ''] = confirmed;
  writeFileSync(join(folder, 'blobs', `${second}.bin`), 'half');

  const store = new Store(folder);
  // The last line may have been cut off.
  const kept = confirmed.slice(2, -1).filter((msgId) => store.meta.has(msgId));
  assert.equal(kept.length, confirmed.length - 3);
  assert.ok(!store.meta.has(first) && !store.meta.has(second));
  const names = filesIn(folder);
  const blobs = names.filter((name) => name.startsWith('blobs/'));
  assert.equal(blobs.length, store.meta.size);
  assert.equal(names.filter((name) => name.startsWith('meta/')).length, store.meta.size);
  for (const msgId of store.meta.keys()) assert.equal((await store.get(msgId))?.length, 3000);
});

test('what a store knew when it ended counts until a file comes or goes', async () => {
  const folder = newFolder();
  const bob = recipient();
  const [first, second, third] = [bob.packet(), bob.packet(), bob.packet()];
  const { pub, sig } = bob.ackOf(first.msgId);
  const held = ({ meta }: Store) => [...meta.keys()].sort();
  let store = new Store(folder);
  for (const packet of [first, second]) await store.put(packet);
  store.ack(first.msgId, pub, sig);
  store.close();
  // The file is emptied. The metadata must come from the index, without a look into the file.
  writeFileSync(join(folder, 'meta', `${second.msgId}.json`), '');
  store = new Store(folder);
  assert.deepEqual([held(store), store.have([first.msgId]).acked], [[second.msgId], [first.msgId]]);
  assert.deepEqual(store.meta.get(second.msgId), { ...store.meta.get(second.msgId), ...metaOf(second) });

  await store.put(third);
  assert.deepEqual(held(new Store(folder)), [third.msgId], 'after a crash each file is read');
  store = new Store(folder);
  store.close();
  truncateSync(join(folder, 'known.jsonl'), 300);
  assert.deepEqual(held(new Store(folder)), [third.msgId], 'half of it is nothing');
});

const metaOf = ({ mailbox, epoch, blob }: Packet) => ({ mailbox, epoch, size: blob.length });
