import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { getHeapSpaceStatistics } from 'node:v8';
import { createSpareMemory } from '../src/process/spare-memory.ts';

const roomForNewObjects = (): number =>
  getHeapSpaceStatistics().find(({ space_name }) => space_name === 'new_space')?.space_size ?? 0;

test('what a busy time has left in memory is collected once it is over', async () => {
  // The runtime measures how busy the event loop is only once that runs.
  await sleep(10);
  const giveBack = createSpareMemory();
  const kept: object[] = [];
  while (roomForNewObjects() < 40 * 2 ** 20 || kept.length < 500_000) kept.push({ list: [kept.length] });
  kept.length = 0;
  const { heapUsed } = process.memoryUsage();

  giveBack();
  assert.ok(process.memoryUsage().heapUsed > heapUsed * 0.9, 'not while there is work');
  while (process.memoryUsage().heapUsed > heapUsed / 2) {
    await sleep(200);
    giveBack();
  }
});
