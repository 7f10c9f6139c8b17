import assert from 'node:assert/strict';
import { test } from 'node:test';
import { joinedAfresh } from '../src/joined.ts';

test('who calls during a run shares the next one, also after a failure', async () => {
  const runs: PromiseWithResolvers<number>[] = [];
  const call = joinedAfresh(() => {
    const run = Promise.withResolvers<number>();
    runs.push(run);
    return run.promise;
  });
  const first = call();
  const others = [call(), call()];
  assert.equal(runs.length, 1);
  // This call comes in the moment between both runs.
  runs[0]?.promise.catch(() => others.push(call()));
  runs[0]?.reject(new Error('failed'));
  await assert.rejects(first);
  runs[1]?.resolve(2);
  assert.deepEqual(await Promise.all(others), [2, 2, 2]);
  assert.equal(runs.length, 2);
});
