import assert from 'node:assert/strict';
import fs, { existsSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { Store } from '../../src/store/index.ts';

test('on a full disk whoever takes something away has the reserve’s room', async (t) => {
  const folder = emptyFolder(t);
  const store = new Store(join(folder, 'store.sqlite'));
  t.after(() => store.close());
  const reserve = `${store.dbPath}-reserve`;
  const deletion = async () => {
    if (existsSync(reserve)) throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
    return 'deleted';
  };
  store.keepReserve();
  await assert.rejects(
    store.makingRoom(() => Promise.reject(new Error('refused'))),
    /refused/,
  );
  assert.equal(await store.makingRoom(deletion), 'deleted');
  store.keepReserve();
  assert.ok(existsSync(reserve), 'it is kept anew once there is room');
});

test('a start on a full disk has the reserve’s room', (t) => {
  const path = join(emptyFolder(t), 'store.sqlite');
  const store = new Store(path);
  store.keepReserve();
  store.close();
  const statfs = t.mock.method(fs, 'statfsSync', () => ({ bavail: 1, bsize: 4096 }));
  syncBuiltinESMExports();
  t.after(() => {
    statfs.mock.restore();
    syncBuiltinESMExports();
  });
  new Store(path).close();
  assert.ok(!existsSync(`${store.dbPath}-reserve`));
});
