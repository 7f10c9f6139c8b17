import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HeldBytes, type Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';

test('nobody loses anything while there is room; then whoever holds most loses the heaviest part', () => {
  const dropped: string[] = [];
  const held = new HeldBytes<string>(15, (name) => dropped.push(name));
  const part = (owner: Owner, name: string) => held.hold(owner, name);
  const [small, large, other] = [part(['a'], 'small'), part(['a'], 'large'), part(['b'], 'other')];
  small.set(4);
  large.set(6);
  other.set(5);
  assert.deepEqual(dropped, [], 'up to the limit');
  other.set(6);
  assert.deepEqual(dropped, ['large']);
  large.set(9);
  assert.deepEqual(dropped, ['large'], 'what was dropped no longer counts');
  small.end();
  part(['c'], 'third').set(9);
  assert.deepEqual(dropped, ['large'], 'what has ended is free again');
});

test('a customer who uses a network for each part is one owner', () => {
  const dropped: string[] = [];
  const held = new HeldBytes<string>(100, (name) => dropped.push(name));
  held.hold(networkOf('2001:db8:a::1'), 'honest').set(30);
  for (let i = 0; i < 300; i++) held.hold(networkOf(`2001:db8:b:${i.toString(16)}::1`), 'flood').set(1);
  assert.deepEqual(new Set(dropped), new Set(['flood']));
});
