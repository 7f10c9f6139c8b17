import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BoundedMap } from '@tarvesk/basics';

test('the oldest entry makes room, and writing a key makes it young again', () => {
  const map = new BoundedMap<string, number>({ max: 2 }).set('a', 1).set('b', 2).set('a', 3).set('c', 4);
  assert.deepEqual(
    [...map.entries()],
    [
      ['a', 3],
      ['c', 4],
    ],
  );
});

test('entries end with their time, each with its own where given', () => {
  let now = 0;
  const map = new BoundedMap<string, number>({ max: 9, ttlMs: 100, now: () => now });
  map.set('long', 1, 500).set('short', 2);
  now = 99;
  assert.equal(map.get('short'), 2);
  now = 100;
  assert.equal(map.get('short'), undefined);
  assert.equal(map.has('short'), false);
  assert.equal(map.size, 1);
  assert.deepEqual([...map.keys()], ['long']);
  assert.equal(map.delete('short'), false);
});

test('a clock that is set back makes no entry last longer', () => {
  let now = 1000;
  const map = new BoundedMap<string, number>({ max: 9, ttlMs: 100, now: () => now });
  map.set('kept', 1, Number.POSITIVE_INFINITY).set('timed', 2);
  now = 500;
  assert.deepEqual([...map.keys()], ['kept']);
});
