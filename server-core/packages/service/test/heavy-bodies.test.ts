import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHeavyBodies } from '../src/heavy-bodies.ts';

test('large bodies that prove nothing make their network wait, and nobody else', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let now = 0;
  const pass = async (ms: number) => {
    now += ms;
    t.mock.timers.tick(ms);
    for (let turn = 0; turn < 5; turn++) await Promise.resolve();
  };
  const { read } = createHeavyBodies(() => now);
  const done: string[] = [];
  /** Reading takes 10 ms. */
  const send = async (network: string, name = network) => {
    const body = await read(network, () => {
      now += 10;
      done.push(name);
    });
    return body.proved;
  };

  await send('flood');
  const waiting = [send('flood', 'second'), send('flood', 'third')];
  await send('honest');
  assert.deepEqual(done, ['flood', 'honest']);
  await pass(300);
  await waiting[0];
  assert.deepEqual(done, ['flood', 'honest', 'second'], 'one at a time');
  await pass(300);
  const proved = await waiting[1];
  proved?.();
  const next = send('flood', 'after a good one');
  await pass(30);
  const proofOfNext = await next;
  assert.equal(done.length, 5);
  const early = send('flood', 'waiting already');
  proofOfNext();
  await pass(50);
  await early;
  assert.equal(done.length, 6);
});
