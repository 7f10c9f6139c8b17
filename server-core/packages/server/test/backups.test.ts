import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createSnapshots } from '../src/backups/snapshot.ts';
import { Store } from '../src/store/index.ts';

const MIB = 1024 * 1024;

test('snapshots go on while the disk has room for one, and old ones go only for a new one', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'snapshots-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const store = new Store(join(folder, 'store.db'));
  t.after(() => store.close());
  store._once('CREATE TABLE filling AS SELECT zeroblob(32 * 1024 * 1024) AS bytes').run();
  store._once('PRAGMA wal_checkpoint(TRUNCATE)').all();
  assert.ok(statSync(store.dbPath).size > 32 * MIB);

  const disk = { free: 0, now: 1 };
  const snapshots = createSnapshots({
    store,
    storage: { copyIndex: async () => {} },
    dir: join(folder, 'backups'),
    now: () => disk.now++,
    freeBytes: () => disk.free - snapshots.list().reduce((sum, { bytes }) => sum + bytes, 0),
  });
  disk.free = 91 * MIB;
  const made: number[] = [];
  for (let hour = 0; hour < 4; hour++) made.unshift((await snapshots.make()).at);
  const kept = () => snapshots.list().map(({ at }) => at);
  assert.deepEqual(kept(), made.slice(0, 2));

  disk.free = 75 * MIB;
  await assert.rejects(snapshots.make(), { message: 'на диске мало места для снимка' });
  assert.deepEqual(kept(), made.slice(0, 2), 'nothing is given up for a snapshot that can’t be made');
});
