import assert from 'node:assert/strict';
import { test } from 'node:test';
import { heaviestOf, senderOf } from '@tarvesk/basics';

for (const [name, all, max, left] of [
  ['what no equal share would hold', 'a 9, b 10, c 10, d 10', 20, 'a 9, d 10'],
  ['many names of one domain', 'x.a 1, x.b 1, x.c 1, x.d 1, y 2', 4.5, 'x.c 1, x.d 1, y 2'],
  ['light ones beside heavy ones', 'a 1, a 9, a 9, b 4', 15, 'a 1, a 9, b 4'],
] as const)
  test(`whoever has most gives way: ${name}`, () => {
    const items = all.split(', ').map((item) => {
      const [user = '', weight] = item.split(' ');
      return { item, owner: senderOf(`${user.split('.')[0]}.test`, user), weight: Number(weight) };
    });
    const gone = heaviestOf(items, max);
    const kept = items.filter((item) => !gone.includes(item));
    assert.equal(kept.map(({ item }) => item).join(', '), left);
  });
