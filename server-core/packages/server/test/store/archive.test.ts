import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { Store } from '../../src/store/index.ts';
import { deletionLogOps } from '../../src/store/messages/deletion-log.ts';
import { total } from '../steps.ts';

const ANN = 'ann:x.org';
const NOW = 1_700_000_000_000;
const open = (path = '') => new Store(path, { now: () => NOW });
const item = (msgId: string, at: number, ver = 1, blob = 'sealed') => ({ chat: 'c', msgId, at, ver, blob });

test('versions only rise, and what was forgotten stays forgotten', () => {
  const store = open();
  assert.deepEqual(store.archivePut(ANN, [item('a', 1), item('b', 2, 3)]), { n: 2, bytes: 12 });
  assert.deepEqual(store.archivePut(ANN, [item('a', 9), item('b', 9, 2), item('b', 5, 4, 'new')]), {
    n: 1,
    bytes: 3,
  });
  const head = store.archiveHead(ANN);
  assert.deepEqual(store.archiveChanges(ANN, head - 1), [
    { ...item('b', 5, 4, 'new'), del: false, useq: head },
  ]);
  assert.equal(store.archiveChanges(ANN, 0, 500, 7).length, 1, 'a page may end by its bytes');

  assert.equal(store.archiveForget(ANN, 'c', ['b', 'unknown']), 2);
  assert.equal(store.archiveForget(ANN, 'c', ['b']), 0);
  assert.equal(store.archivePut(ANN, [item('b', 5, 99), item('unknown', 5, NOW + 1)]).n, 0);
  assert.deepEqual([...store.archiveSizes(ANN)].flat(), [{ bytes: 6, useq: head - 2 }]);
  assert.equal(store.archiveHead(ANN), head + 2);
  assert.deepEqual(
    store.archiveChanges(ANN, head).map(({ msgId, at, ver, blob, del }) => [msgId, at, ver, blob, del]),
    [
      ['b', 5, 4, '', true],
      ['unknown', NOW, NOW, '', true],
    ],
  );

  const ids = store.archivedIds(ANN, 'c', 2);
  const first = ids.next().value;
  store.archivePut(ANN, [item('z', 5)]);
  assert.deepEqual([first, ...ids], [['a', 'b'], ['unknown'], []], 'what has come since then stays');
});

test('following the last time of a page misses no message of that moment', () => {
  const store = open();
  const times = [5, 4, 4, 4, 3, 2];
  store.archivePut(
    ANN,
    times.map((at, n) => item(`m${n}`, at)),
  );
  const seen: string[] = [];
  for (let before = 0; ; ) {
    const { items, more } = store.archivePage(ANN, 'c', before, 2);
    const page = [...items];
    seen.push(...page.map(({ msgId }) => msgId));
    if (!more) break;
    before = page.at(-1)?.at ?? 0;
  }
  assert.deepEqual(seen, ['m0', 'm3', 'm2', 'm1', 'm4', 'm5']);

  const page = [...store.archivePage(ANN, 'c').items];
  store.archiveForget(ANN, 'c', ['m0']);
  assert.deepEqual([page[0]?.blob, page[1]?.blob], ['', 'sealed'], 'a page holds no blobs in memory');

  const many = Array.from({ length: 5000 }, (_, n) => item(`x${n}`, 9));
  store.archivePut(ANN, many);
  const { items } = store.archivePage(ANN, 'c', 0, 1);
  items[Symbol.iterator]().next();
  store.archiveForget(ANN, 'c', ['x0']);
  assert.equal([...items].length, many.length - 2, 'nor all messages of a moment');
});

test('absurd numbers from a client leave the archive readable', () => {
  const store = open();
  store.archivePut(ANN, [item('a', 1e30, 2 ** 60)]);
  assert.equal([...store.archivePage(ANN, 'c').items][0]?.at, Number.MAX_SAFE_INTEGER);
});

test('no number is given twice after the newest rows were deleted and the process died', (t) => {
  const folder = emptyFolder(t);
  const path = join(folder, 'store.db');
  const envelope = { to: ANN, from: 'bob:x.org', msgId: 'm' };
  const deletions: ((store: Store) => unknown)[] = [
    (store) => store.takeAway(ANN, 'm', 'bob:x.org'),
    (store) => store.deleteConversation(ANN, null, [], [store.seq]),
    (store) => {
      store.setDmRetention(ANN, 'bob:x.org', { ttl: '1d', owner: ANN });
      return total(store.pruneChats(() => -1));
    },
  ];
  let last = 0;
  for (const remove of deletions) {
    const store = open(path);
    const { seq } = store.appendHistory(ANN, { envelope });
    assert.ok(seq > last, `${seq} after ${last}`);
    last = seq;
    remove(store);
    assert.equal(store.historyHead(ANN), 0);
    store.database.close();
  }
});

test('the deletion log', () => {
  const store = open();
  store.logDel('msg-delete', { userId: ANN, n: -5, detail: 'x'.repeat(3000) });
  store.logDel('retention-history');
  const [newest, first] = store.delLog(0);
  assert.deepEqual(newest, {
    id: 2,
    at: NOW,
    userId: null,
    kind: 'retention-history',
    target: null,
    n: 1,
    detail: null,
  });
  assert.deepEqual([first?.n, first?.detail?.length], [0, 2000]);
  assert.deepEqual(store.delLog(1, { before: 2 }), [first]);

  // After a restart the numbers go on far above.
  store._p('UPDATE del_log SET id = 1e12 WHERE id = 2').run();
  const { logDel } = deletionLogOps(store, () => 0);
  const count = () => store._number`SELECT count(*) FROM del_log`;
  logDel('trims');
  assert.equal(count(), 3);
  store
    ._p(`WITH RECURSIVE n (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM n WHERE n < 50000)
    INSERT INTO del_log (kind) SELECT 'many' FROM n`)
    .run();
  logDel('trims');
  assert.equal(count(), 50_000);
  store.close();
  store.logDel('closed');
});
