import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPace } from '@tarvesk/basics';

test('who comes new finds room, whatever others have done, until a new while begins', () => {
  let now = 0;
  const may = createPace({ most: 80, ms: 1000, now: () => now });
  const triesOf = (...owner: string[]) => {
    let tries = 0;
    while (may(owner)) tries++;
    return tries;
  };
  const first = triesOf('evil', 'one');
  assert.ok(first >= 8 && first <= 10);
  for (let n = 0; n < 50; n++) triesOf('evil', `${n}`);
  assert.ok(triesOf('honest', 'ann') >= 5);
  for (let n = 0; n < 50; n++) triesOf(`evil ${n}`);
  assert.equal(triesOf('honest', 'ben'), 0);
  assert.ok(triesOf('zoe') >= 1);
  assert.equal(triesOf('evil', 'one'), 0);
  now = 1000;
  assert.equal(triesOf('evil', 'one'), first);
});
