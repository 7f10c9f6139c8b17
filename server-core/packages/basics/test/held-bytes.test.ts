import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHeldBytes } from '@tarvesk/basics';

test('who holds too much loses the heaviest part, and others keep theirs', () => {
  const held = createHeldBytes({ perOwner: 10, total: 15 });
  const dropped: string[] = [];
  const part = (owner: string, name: string) => held.hold(owner, () => dropped.push(name));
  const [small, large, other] = [part('a', 'small'), part('a', 'large'), part('b', 'other')];
  small.set(4);
  large.set(6);
  assert.deepEqual(dropped, [], 'up to the limit');
  small.set(5);
  assert.deepEqual(dropped, ['large']);
  large.set(9);
  assert.deepEqual(dropped, ['large'], 'what was dropped no longer counts');

  other.set(9);
  part('c', 'third').set(3);
  assert.deepEqual(dropped, ['large', 'other'], 'in all, too');
  small.end();
  part('c', 'fourth').set(7);
  assert.deepEqual(dropped, ['large', 'other'], 'what has ended is free again');
});

test('in all, whoever holds most gives way, in however small parts', () => {
  const held = createHeldBytes({ perOwner: 100, total: 100 });
  const dropped: string[] = [];
  const honest = held.hold('honest', () => dropped.push('honest'));
  honest.set(30);
  for (let i = 0; i < 80; i++) held.hold('flood', () => dropped.push('flood')).set(1);
  assert.deepEqual(new Set(dropped), new Set(['flood']));
});
