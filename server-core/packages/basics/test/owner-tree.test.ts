import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Owner, OwnerTree, senderOf } from '@tarvesk/basics';

test('of a disk, a newcomer has room whatever one domain with many names has brought', () => {
  const tree = new OwnerTree();
  let free = 1000_000;
  for (let i = 0; i < 1000; i++) {
    const owner = senderOf(`e${i % 40}.evil.test`, `bot${i}:evil.test`);
    const bytes = Math.floor(tree.roomFor(owner, free));
    tree.add(owner, bytes);
    free -= bytes;
  }
  assert.ok(free >= 750_000, `${free} left`);
  assert.ok(tree.roomFor(senderOf('honest.test', 'alice:honest.test'), free) >= free / 16);
});

test('who is forgotten still counts for his group', () => {
  const tree = new OwnerTree();
  for (let i = 0; i < 100; i++) tree.add(['evil.test', `bot${i}`], 2);
  tree.add(['evil.test', 'much'], 50);
  assert.equal(tree.names, 102);
  tree.fade(1, 10);
  assert.deepEqual([tree.names, tree.weightOf(['evil.test'])], [2, 250]);
  tree.add(['evil.test', 'bot1'], -2);
  tree.add(['evil.test', 'much'], -50);
  assert.deepEqual([tree.names, tree.weight], [1, 198]);
});

test('the names of a group that has enough are not looked through for who is next', () => {
  const tree = new OwnerTree();
  for (let i = 0; i < 1000; i++) tree.add(['evil.test', `bot${i}`], 1);
  tree.add(['honest.test', 'alice'], 1);
  let asked = 0;
  const isOpen = ([group]: Owner) => ++asked > 0 && group !== 'evil.test';
  assert.deepEqual(tree.lightest(new OwnerTree(), isOpen), ['honest.test', 'alice']);
  assert.ok(asked < 10, `${asked}`);
});
