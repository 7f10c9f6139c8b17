import assert from 'node:assert/strict';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openSqlite } from '@tarvesk/platform';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { until } from '../../../../../tests/patience.ts';
import { Store, startCheckpoints } from '../../src/store/index.ts';

test('what was erased leaves the log within an hour, soon when much was written, and the end leaves one whole file', async (t) => {
  const folder = emptyFolder(t);
  let now = Date.now();
  const store = new Store(join(folder, 'store.sqlite'), { now: () => now });
  const problems: string[] = [];
  const log = (line: string) => problems.push(line);
  const checkpoints = startCheckpoints(store.database, store.dbPath, { now: () => now, log });
  const logged = () => statSync(`${store.dbPath}-wal`).size;

  store._meta('push:endpoints', 'the secret');
  store._meta('push:endpoints', '');
  const files = () => Buffer.concat(['', '-wal'].map((end) => readFileSync(store.dbPath + end)));
  assert.ok(files().includes('the secret'));
  now += 3_600_000;
  await until(() => logged() === 0);
  assert.equal(files().includes('the secret'), false);

  for (let n = 0; n < 400; n++) store._meta('push:endpoints', String(n));
  await until(() => logged() === 0);

  store._meta('push:endpoints', 'the last');
  await checkpoints.stop();
  store.close();
  assert.equal(logged(), 0);
  assert.deepEqual(problems, []);
});

test('who begins by reading can still write when the log is emptied meanwhile', (t) => {
  const folder = emptyFolder(t);
  const store = new Store(join(folder, 'store.sqlite'));
  const other = openSqlite(store.dbPath);
  other.exec('PRAGMA wal_checkpoint(PASSIVE)');
  store._tx(() => {
    store._meta('push:endpoints');
    other.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    store._meta('push:endpoints', 'written');
  });
  assert.equal(store._meta('push:endpoints'), 'written');
  other.close();
  store.close();
});
