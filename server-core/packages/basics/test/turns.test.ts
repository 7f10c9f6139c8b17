import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createTurns, type Owner, type TurnsOptions } from '@tarvesk/basics';

function jobs(options: TurnsOptions) {
  const inTurn = createTurns(options);
  const begun: string[] = [];
  const ends: (() => void)[] = [];
  return {
    begun,
    ask: (...owner: Owner) =>
      inTurn(owner, () => {
        begun.push(owner.join('/'));
        return new Promise<void>((end) => ends.push(end));
      }),
    async endNext() {
      ends.shift()?.();
      await nextTurn();
    },
  };
}

test('one owner may use every place, and a newcomer has the next', async () => {
  const { begun, ask, endNext } = jobs({ places: 2 });
  const all = [];
  for (let i = 0; i < 20; i++) all.push(ask('flood', `name${i}`));
  await nextTurn();
  assert.equal(begun.length, 2);
  all.push(ask('honest', 'alice'));
  await endNext();
  assert.equal(begun.at(-1), 'honest/alice');
  while (begun.length < all.length) await endNext();
  await endNext();
  await endNext();
  await Promise.all(all);
});

test('a full waiting list loses the last of the longest line', async () => {
  const { begun, ask, endNext } = jobs({ places: 1, maxWaiting: 3 });
  const refused: unknown[] = [];
  const all = ['a', 'a', 'a', 'a', 'b'].map((owner, at) =>
    ask(owner).catch(({ status }) => refused.push([at, status])),
  );
  await nextTurn();
  assert.deepEqual(refused, [[3, 503]]);
  for (let i = 0; i < 4; i++) await endNext();
  await Promise.all(all);
  assert.deepEqual(begun, ['a', 'b', 'a', 'a']);
});

test('long jobs leave a place for newcomers, who wait for none of them', async () => {
  const { begun, ask, endNext } = jobs({ places: 16, isLong: true });
  const all = [];
  for (let i = 0; i < 20; i++) all.push(ask('flood', `name${i}`));
  await nextTurn();
  assert.equal(begun.length, 4);
  all.push(ask('honest', 'alice'));
  await nextTurn();
  assert.equal(begun.at(-1), 'honest/alice');
  for (let i = 0; i < all.length; i++) await endNext();
  await Promise.all(all);
});

test('a newcomer waits for one of a thousand busy ones, not for all', async (t) => {
  let ms = 0;
  t.mock.method(performance, 'now', () => ms);
  const inTurn = createTurns({ places: 1, byTime: true });
  let [done, isOver] = [0, false];
  const work = async () => {
    ms += 14;
    done++;
    await nextTurn();
  };
  const crowd = Array.from({ length: 1000 }, async (_, n) => {
    while (!isOver) await inTurn([`user${n}`], work);
  });
  for (const round of [1, 2, 3]) {
    while (done < round * 2500) await nextTurn();
    const before = done;
    await inTurn([`new${round}`], async () => {
      // The machine was busy, so the jobs get more time.
      ms += 500;
    });
    await inTurn([`new${round}`], work);
    assert.ok(done - before <= 4, `${done - before} came first`);
  }
  isOver = true;
  await Promise.all(crowd);
});
