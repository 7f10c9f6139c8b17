import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSharedCommit } from '../../src/store/database/shared-commit.ts';
import { Store } from '../../src/store/index.ts';

test('work that fails takes nothing else of its turn with it', async (t) => {
  const store = new Store();
  t.after(() => store.close());
  const write = (key: string, fails = false) =>
    store._together(() => {
      store._meta(`devman:${key}`, 'written');
      if (fails) throw new Error(key);
      return key;
    });
  const results = await Promise.allSettled([write('a'), write('b', true), write('c')]);
  assert.deepEqual(
    results.map((result) => (result.status === 'fulfilled' ? result.value : result.reason.message)),
    ['a', 'b', 'c'],
  );
  assert.deepEqual(
    ['a', 'b', 'c'].map((key) => store._meta(`devman:${key}`)),
    ['written', null, 'written'],
  );
});

test('nobody hears of a commit before it is safe, nor of one that the disk refused', async () => {
  const disk = Promise.withResolvers<void>();
  let safe = () => disk.promise;
  const together = createSharedCommit({ transaction: (work) => work(), safe: () => safe() });
  const heard: string[] = [];
  const first = together(() => 'first').then((name) => heard.push(name));
  await new Promise((turn) => setImmediate(turn));
  assert.deepEqual(heard, []);
  disk.resolve();
  await first;
  assert.deepEqual(heard, ['first']);

  safe = () => Promise.reject(new Error('disk'));
  await assert.rejects(
    together(() => 'second'),
    /disk/,
  );
});

test('others have their turn between the commits of what takes long', async () => {
  let commits = 0;
  const transaction = <T>(work: () => T): T => {
    commits++;
    return work();
  };
  const together = createSharedCommit({ transaction, safe: async () => {} });
  const write = (n: number) =>
    together(() => {
      const end = performance.now() + 25;
      while (performance.now() < end);
      return n;
    });
  assert.deepEqual(await Promise.all([1, 2, 3].map(write)), [1, 2, 3]);
  assert.equal(commits, 3);
});

test('who asks for much at once is no longer before the others than with his first', async () => {
  const together = createSharedCommit({ transaction: (work) => work(), safe: async () => {} });
  const done: string[] = [];
  const write = (name: string, owner?: string) => together(() => done.push(name), owner);
  await Promise.all([
    ...['a1', 'a2', 'a3'].map((name) => write(name, 'ann')),
    ...['b1', 'b2'].map((name) => write(name, 'bob')),
    write('text'),
  ]);
  assert.deepEqual(done, ['a1', 'b1', 'text', 'a2', 'b2', 'a3']);
});
