import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHeavyBodies } from '../src/heavy-bodies.ts';

test('large bodies are read one at a time, and whoever was of use waits for no stranger', async () => {
  const { read } = createHeavyBodies();
  const done: string[] = [];
  const send = async (address: string) => {
    const body = await read(address, () => {
      const end = performance.now() + 2;
      while (performance.now() < end);
      done.push(address);
    });
    return body.proved;
  };
  (await send('198.51.100.1'))();
  const flood = Array.from({ length: 60 }, (_, at) => send(`203.0.${at}.1`));
  await flood[0];
  await send('198.51.100.1');
  assert.ok(done.length <= 4, `${done.length} were read before`);
  const newcomer = send('2001:db8::1');
  const again = Array.from({ length: 60 }, (_, at) => send(`203.0.${at}.1`));
  await newcomer;
  assert.ok(done.length < 70);
  await Promise.all([...flood, ...again]);
});
