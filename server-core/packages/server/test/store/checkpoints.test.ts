import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../../../../tests/patience.ts';
import { Store, startCheckpoints } from '../../src/store/index.ts';

test('commits reach the database file while the server runs, and its end leaves one whole file', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'checkpoints-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const store = new Store(join(folder, 'store.sqlite'));
  const problems: string[] = [];
  const checkpoints = startCheckpoints(store, (line) => problems.push(line));

  const sizeBefore = statSync(store.dbPath).size;
  // Far below the size at which the store's own connection would do it.
  store._meta('push:endpoints', 'x'.repeat(400_000));
  await until(() => statSync(store.dbPath).size >= sizeBefore + 400_000);

  await checkpoints.stop();
  store.close();
  assert.equal(existsSync(`${store.dbPath}-wal`), false);
  assert.deepEqual(problems, []);
});
