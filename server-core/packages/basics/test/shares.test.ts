import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createShares } from '../src/index.ts';

test('who asks for much waits for himself, not the others', async () => {
  const shares = createShares({ perOwner: 2, total: 3, maxWaiting: 5 });
  const begun: string[] = [];
  const ends: (() => void)[] = [];
  const ask = (owner: string) =>
    shares(owner, () => {
      begun.push(owner);
      return new Promise<void>((end) => ends.push(end));
    });
  const all = ['a', 'a', 'a', 'a', 'a', 'b', 'b', 'c'].map(ask);
  await nextTurn();
  assert.deepEqual(begun, ['a', 'a', 'b']);
  await assert.rejects(ask('d'), { status: 503 });
  while (begun.length < all.length) {
    ends.shift()?.();
    await nextTurn();
  }
  assert.deepEqual(begun.slice(3, 6).sort(), ['a', 'b', 'c']);
  for (const end of ends) end();
  await Promise.all(all);
});
