import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Notes } from '../../src/cold-tier/notes.ts';
import { createReleases } from '../../src/cold-tier/releases.ts';
import type { DriveNodes } from '../../src/drive-directory/index.ts';
import { Store } from '../../src/store/index.ts';

const DAY = 86_400_000;

test('chunks stay in the queue until every node has heard of them, or was silent for a week', async (t) => {
  const store = new Store('');
  t.after(() => store.close());
  const heard: string[] = [];
  const silent = new Set(['b']);
  let clock = 0;
  const nodes = {
    fleet: { all: () => ['a', 'b'] },
    requests: { inOrder: (all: string[]) => all },
    chunks: {
      async tellAll(asked: string[], { body }: { body: string }) {
        const { ids } = JSON.parse(body) as { ids: string[] };
        const answering = asked.filter((node) => !silent.has(node));
        heard.push(...answering.map((node) => `${node} ${ids.length}`));
        return new Map(asked.map((node) => [node, silent.has(node) ? null : {}]));
      },
    },
  } as unknown as DriveNodes;
  const notes = new Notes(store, () => {});
  const releases = createReleases({
    notes,
    nodes,
    owner: 'srv:x.org',
    federation: { signFed: (_target, _path, body = {}) => ({ ...body }) },
    confirmIndex: () => {},
    named: () => new Set(),
    backupTimes: () => [],
    isDouble: async () => false,
    released: () => {},
    now: () => clock,
  });
  releases.enqueueDelete(Array.from({ length: 6000 }, (_, index) => `chunk${index}`));
  assert.deepEqual([await releases.flushDeletes(), await releases.flushDeletes()], [5000, 1000]);
  assert.deepEqual([releases.length, heard], [6000, ['a 5000', 'a 1000']]);
  notes.save();
  assert.equal(JSON.parse(store._meta('cold:delq') ?? '').length, 6000);

  silent.clear();
  await releases.flushDeletes();
  assert.deepEqual([releases.length, heard.slice(2)], [0, ['b 5000', 'b 1000']]);

  silent.add('b');
  releases.enqueueDelete(['last']);
  await releases.flushDeletes();
  clock += 8 * DAY;
  await releases.flushDeletes();
  assert.equal(releases.length, 0);
});
