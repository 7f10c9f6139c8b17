/*
 * Tests the packet store directly on folders of its own, without a network. A packet goes in by
 * `put`, is found by `poll` and `get`, and leaves by `ack` or `sweep`; an ACK stays behind and
 * keeps the packet from coming back. Opening a second `Store` on the same folder stands for a
 * restart, so what it knows must come from the disk. Limits, a clock passed in and a killed
 * process cover the edge cases.
 */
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
/**
 * Lists the three kinds of files with their folder in front, so a test can prove that nothing else
 * of a packet remains. The index `known.jsonl` lies outside these folders and is not listed.
 */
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
  // Both calls start before either has finished, and still just one may store the packet.
  assert.deepEqual(await Promise.all([store.put(packet), store.put(packet)]), [
    { ok: true, stored: true },
    { ok: true, dup: true },
  ]);
  // A known id changes nothing, so nobody can move a stored packet to another mailbox or shorten
  // its life by sending it again.
  const again = await store.put({ ...packet, mailbox: recipient().mailbox, expiry: 1 });
  assert.deepEqual([again, store.meta.get(msgId)?.mailbox], [{ ok: true, dup: true }, bob.mailbox]);

  store = new Store(folder);
  assert.deepEqual(
    store.poll(bob.mailbox).map((item) => item.msgId),
    [msgId],
  );
  assert.deepEqual(await store.get(msgId), Buffer.from(packet.blob));
  const { pub, sig } = bob.ackOf(msgId);
  const eve = recipient().ackOf(msgId);
  // Eve fails in two ways: her signature does not fit Bob's key, and with her own key the
  // signature holds but the mailbox is not hers.
  assert.deepEqual(store.ack(msgId, pub, eve.sig), { ok: false, reason: 'bad-sig' });
  assert.deepEqual(store.ack(msgId, eve.pub, eve.sig), { ok: false, reason: 'not-your-mailbox' });
  assert.deepEqual(store.ack(msgId, pub, sig), { ok: true, deleted: true });

  store = new Store(folder);
  // The signature 'x' is not valid, but an ACK already on record is answered before signatures
  // matter.
  assert.deepEqual(store.ack(msgId, pub, 'x'), { ok: true, already: true });
  assert.deepEqual(await store.put(packet), { ok: true, stale: true });
  // Values that are no message ids are passed over, neither reported nor a cause of failure. The
  // recorded key and signature are handed out with the ACK, so it can be proved elsewhere.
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
  const reasonOf = async (packet: Partial<Packet>) => {
    // Makes a new packet for each call, so the two `{}` rows below are different packets and not
    // duplicates.
    const result = await store.put({ ...ann.packet(300), ...packet });
    return result.ok ? 'ok' : result.reason;
  };
  const wrong = 'ab'.repeat(32);
  // The rows share one store, so their order counts. Ann's two packets of 300 fill her mailbox to
  // 600, and one more byte breaks its quota. Bob's 399 bring the total to 999. Ann's 2 bytes would
  // now break both limits, and `store-full` is the one named. Bob's single byte then reaches 1000,
  // which is still allowed. Likewise 501 bytes under a wrong id are `too-large` before they are
  // `bad-msgid`.
  for (const [packet, reason] of [
    [{ mailbox: '' }, 'bad-args'],
    [{ mailbox: 'm'.repeat(257) }, 'bad-args'],
    [{ blob: new Uint8Array() }, 'bad-args'],
    [{ ...ann.packet(501), msgId: wrong }, 'too-large'],
    [{ msgId: wrong }, 'bad-msgid'],
    [{}, 'ok'],
    [{}, 'ok'],
    [ann.packet(1), 'mailbox-quota'],
    [bob.packet(399), 'ok'],
    [ann.packet(2), 'store-full'],
    [bob.packet(1), 'ok'],
    [bob.packet(0), 'bad-args'],
  ] as const) {
    assert.equal(await reasonOf(packet), reason);
  }
  const tiny = new Store(newFolder(), { maxEntries: 1 });
  assert.equal((await tiny.put(ann.packet())).ok, true);
  assert.deepEqual(await tiny.put(ann.packet()), { ok: false, reason: 'store-full' });
});

test('a small machine takes no more packets than its memory holds', () => {
  const url = new URL('../src/store/store.ts', import.meta.url);
  const script = `import { STORE_LIMITS } from '${url}'; console.log(STORE_LIMITS.maxEntries)`;
  // The heap limit can only be set when a process starts, so each size needs a process of its own.
  // `Number` ignores the line break after the printed value.
  const mostWith = (mib: number) =>
    Number(
      execFileSync(process.execPath, [`--max-old-space-size=${mib}`, '--input-type=module', '-e', script]),
    );
  assert.ok(mostWith(256) < 100_000);
  assert.equal(mostWith(2048), 200_000);
});

test('packets that were delivered never keep new ones out', async () => {
  const folder = newFolder();
  const store = new Store(folder, { maxEntries: 4 });
  const bob = recipient();
  // Nine packets pass through a store for four, which works only if ACKs take no room from
  // packets. The ACKs themselves are held to four, on disk too.
  for (let i = 0; i < 9; i++) {
    const packet = bob.packet();
    assert.equal((await store.put(packet)).ok, true);
    const { msgId, pub, sig } = bob.ackOf(packet.msgId);
    assert.deepEqual(store.ack(msgId, pub, sig), { ok: true, deleted: true });
  }
  assert.deepEqual([store.stats().blobs, store.stats().acks, filesIn(folder).length], [0, 4, 4]);
});

test('expired packets and old ACKs go', async () => {
  // The store asks this function for the time, so days pass by changing `now`.
  let now = 100 * DAY_MS;
  const folder = newFolder();
  const store = new Store(folder, {}, () => now);
  const bob = recipient();
  const [short, long, usual, confirmed] = [bob.packet(), bob.packet(), bob.packet(), bob.packet()];
  await store.put({ ...short, expiry: now + 5 });
  await store.put({ ...long, expiry: now + 60 * DAY_MS });
  // Unusable numbers are replaced, not refused: the epoch becomes 0 and the expiry seven days from
  // now.
  await store.put({ ...usual, epoch: Number.NaN, expiry: Number.POSITIVE_INFINITY });
  await store.put(confirmed);
  const { msgId, pub, sig } = bob.ackOf(confirmed.msgId);
  store.ack(msgId, pub, sig);
  assert.deepEqual(
    [store.meta.get(usual.msgId)?.epoch, store.meta.get(usual.msgId)?.expiry],
    [0, now + 7 * DAY_MS],
  );
  // `now` equals the expiry of `short`, and a packet is still kept at that very moment.
  now += 5;
  assert.deepEqual(await store.sweep(), { delBlobs: 0, delAcks: 0 });
  // Now 7 days and 5 ms after the start: `short` and `usual` are past their expiry and the ACK is
  // too old. The blob of `confirmed` went with its ACK, so it is not counted.
  now += 7 * DAY_MS;
  assert.deepEqual(await store.sweep(), { delBlobs: 2, delAcks: 1 });
  // 7 + 53 days and the 5 ms bring `long` just past its 60 days.
  now += 53 * DAY_MS;
  assert.deepEqual(await store.sweep(), { delBlobs: 1, delAcks: 0 });
  assert.deepEqual(filesIn(folder), []);
});

test('a killed node keeps every packet that it confirmed, and nothing by halves', async () => {
  const folder = newFolder();
  const module = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);
  // Eight loops put packets side by side, so the kill is likely to strike amid writing. An id is
  // printed only after its `put` has finished and only if the packet is not acknowledged, so a
  // printed id must survive.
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
    // `push` returns the new length, so the kill is sent once, at the 200th line. Lines already in
    // the pipe are still read, and the list may grow longer.
    if (confirmed.push(line) === 200) writer.kill('SIGKILL');
  }
  // As a power cut, an interrupted `ack` and an interrupted `put` would leave them.
  const [first = ''] = confirmed;
  // An ACK file next to a packet that is still there: the packet must go, even though the ACK is
  // empty.
  writeFileSync(join(folder, 'acks', `${first}.json`), '{}');
  // A blob without metadata, which must be removed on opening.
  writeFileSync(join(folder, 'blobs', `${'ab'.repeat(32)}.bin`), 'half');
  const [, second = ''] = confirmed;
  // Four bytes where the metadata tells of 3000, so the packet must not be offered.
  writeFileSync(join(folder, 'blobs', `${second}.bin`), 'half');

  const store = new Store(folder);
  // The last line may have been cut off.
  const kept = confirmed.slice(2, -1).filter((msgId) => store.meta.has(msgId));
  // The three left out are the two spoiled here and the last line.
  assert.equal(kept.length, confirmed.length - 3);
  assert.ok(!store.meta.has(first) && !store.meta.has(second));
  const names = filesIn(folder);
  const blobs = names.filter((name) => name.startsWith('blobs/'));
  // Equal counts show that opening left no blob without metadata and no metadata without a blob.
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
  // Closing writes down what the store knows, and the next one may rely on it while the files stay
  // the same.
  store.close();
  // The file is emptied. The metadata must come from the index, without a look into the file.
  writeFileSync(join(folder, 'meta', `${second.msgId}.json`), '');
  store = new Store(folder);
  assert.deepEqual([held(store), store.have([first.msgId]).acked], [[second.msgId], [first.msgId]]);
  // Equal only if the entry exists and already has this mailbox, epoch and size.
  assert.deepEqual(store.meta.get(second.msgId), { ...store.meta.get(second.msgId), ...metaOf(second) });

  // This store is not closed after the `put`, so the index no longer fits the folder. Reading the
  // files loses `second`, whose metadata was emptied above.
  await store.put(third);
  assert.deepEqual(held(new Store(folder)), [third.msgId], 'after a crash each file is read');
  store = new Store(folder);
  store.close();
  // Cut to 300 bytes, the index must be dropped as a whole and the files read instead.
  truncateSync(join(folder, 'known.jsonl'), 300);
  assert.deepEqual(held(new Store(folder)), [third.msgId], 'half of it is nothing');
});

const metaOf = ({ mailbox, epoch, blob }: Packet) => ({ mailbox, epoch, size: blob.length });
