import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createReleases } from '../../src/cold-tier/releases.ts';
import type { DriveNodes } from '../../src/drive-directory/index.ts';
import { Store } from '../../src/store/index.ts';

const DAY = 86_400_000;

test('chunks stay in the queue until every node has heard of them, or was silent for a week', async (t) => {
  const store = new Store('');
  t.after(() => store.close());
  const heard: string[] = [];
  const heardOfFormer: string[] = [];
  const silent = new Set(['b']);
  const named: string[] = [];
  let backups: number[] = [];
  let clock = 0;
  const nodes = {
    fleet: { all: () => ['a', 'b'] },
    requests: { inOrder: (all: string[]) => all },
    chunks: {
      async tellAll(asked: string[], { owner, body }: { owner: string; body: { ids: string[] } }) {
        const isFormer = owner === 'srv:former.org';
        const answering = asked.filter((node) => isFormer || !silent.has(node));
        const told = answering.map((node) => `${node} ${body.ids.length}`);
        (isFormer ? heardOfFormer : heard).push(...told);
        return new Map(asked.map((node) => [node, answering.includes(node) ? {} : null]));
      },
    },
  } as unknown as DriveNodes;
  const releases = createReleases({
    store,
    nodes,
    owners: ['srv:x.org', 'srv:former.org'],
    federation: { signFed: () => ({}) },
    confirmIndex: () => {},
    named: (ids) => new Set(named.filter((id) => ids.has(id))),
    backupTimes: () => backups,
    released: () => {},
    now: () => clock,
  });
  releases.enqueueDelete(Array.from({ length: 6000 }, (_, index) => `chunk${index}`));
  assert.deepEqual([await releases.flushDeletes(), await releases.flushDeletes()], [5000, 1000]);
  assert.deepEqual([releases.length, heard], [6000, ['a 5000', 'a 1000']]);

  silent.clear();
  await releases.flushDeletes();
  assert.deepEqual([releases.length, heard.slice(2)], [0, ['b 5000', 'b 1000']]);

  silent.add('b');
  releases.enqueueDelete(['last']);
  await releases.flushDeletes();
  clock += 8 * DAY;
  await releases.flushDeletes();
  assert.equal(releases.length, 0);

  // What was replaced goes once no backup is older, and only what nothing else names.
  silent.clear();
  backups = [clock];
  releases.retire(['replaced', 'still named']);
  named.push('still named');
  await releases.flushDeletes();
  assert.equal(store.countChunks('held'), 2);
  backups = [clock + 1];
  heard.length = 0;
  await releases.flushDeletes();
  assert.deepEqual([heard, store.countChunks('held')], [['a 1', 'b 1'], 0]);
  // After a change of domain, what was put before stands under the former name.
  assert.deepEqual(heardOfFormer.slice(-2), heard);
  releases.enqueueDelete(['still named']);
  await releases.flushDeletes();
  assert.deepEqual([heard.length, releases.length], [2, 0], 'nor what was given up by mistake');
});
