import assert from 'node:assert/strict';
import { isIP } from 'node:net';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { shortTurnOf, turnOf, turnOfAddress, turnOfRoom } from '../src/shared-loop.ts';

/** `read` waits for its owner's turn and works for `ms`. `done` lists the owners in the order in which they finished. */
function reading() {
  const done: string[] = [];
  const read = async (owner: string, ms: number) => {
    if (isIP(owner)) await turnOfAddress(owner);
    else await (owner.startsWith('!') ? turnOfRoom([owner]) : turnOf([owner]));
    const end = performance.now() + ms;
    while (performance.now() < end);
    done.push(owner);
  };
  return { done, read };
}

test('whoever has much to read leaves most turns to others, and a newcomer waits for one of his pieces', async () => {
  const { done, read } = reading();
  const flood = Array.from({ length: 20 }, () => read('mallory', 12));
  await flood[2];
  let turns = 0;
  const newcomer = read('ann', 1).then(() => done.length);
  while (done.length < 10) {
    await nextTurn();
    turns++;
  }
  assert.ok((await newcomer) <= 5, `${done}`);
  assert.ok(turns >= 5 * 16, `${turns} turns`);
  await Promise.all(flood);
});

for (const [who, nameOf] of [
  ['other homeservers', (n: number) => `192.0.${n}.1`],
  ['rooms', (n: number) => `!${n}:a.test`],
] as const)
  test(`${who} wait for no crowd of users, nor they for them`, async () => {
    const { done, read } = reading();
    const crowd = Array.from({ length: 100 }, (_, i) => read(`user${i % 25}`, 3));
    for (let n = 0; n < 10; n++) await read(nameOf(1), 1);
    assert.ok(done.length < 50, `${done.length} came first`);
    await Promise.all(crowd);
    const flood = Array.from({ length: 100 }, (_, i) => read(nameOf(i % 25), 3));
    done.length = 0;
    for (let n = 0; n < 10; n++) await read('user1', 1);
    assert.ok(done.length < 50, `${done.length} came first`);
    await Promise.all(flood);
  });

test('a thousand short requests of one user hold up no other', async () => {
  let passed = 0;
  const flood = Array.from({ length: 1000 }, () => shortTurnOf(['mallory']).then(() => passed++));
  await nextTurn();
  await shortTurnOf(['ann']);
  assert.ok(passed < 100, `${passed} came first`);
  await Promise.all(flood);
});
