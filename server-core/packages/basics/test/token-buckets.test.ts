import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTokenBuckets } from '@tarvesk/basics';

test('a caller may take a full bucket at once, then what has come back since', () => {
  let time = 0;
  const take = createTokenBuckets({ size: 60, fillMs: 60_000, now: () => time });
  const taken = (caller: string) => Array.from({ length: 61 }, () => take(caller)).filter(Boolean).length;
  assert.equal(taken('a'), 60);
  assert.equal(taken('b'), 60);
  time += 1000;
  assert.equal(taken('a'), 1);
  time += 600_000;
  assert.equal(taken('a'), 60);
});
