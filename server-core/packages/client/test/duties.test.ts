import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { newConnection } from '../src/client/realtime/connection.ts';
import { settled } from './support/clock.ts';
import { ANNA } from './support/feed.ts';

test('what is left is tried after growing pauses, at once with the next connection, and never without one', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const client = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x' });
  let seconds = 0;
  const tries: number[] = [];
  let left = 3;
  client.epoch.start = async () => 0;
  client.rooms.sendOwed = async () => {
    tries.push(seconds);
    if (tries.length === 3) throw new Error('offline');
    return left;
  };
  async function pass(until: number): Promise<number[]> {
    for (; seconds < until; seconds++) {
      await settled();
      t.mock.timers.tick(1000);
    }
    await settled();
    return tries.splice(0);
  }
  client.duties.start();
  assert.deepEqual(await pass(100), [0, 4, 14, 34, 74]);
  left = 2;
  client.duties.doSoon('roomMessages');
  assert.deepEqual(await pass(120), [104, 109, 119], 'begins anew, and again when some of it is done');

  client.disconnectRealtime();
  assert.deepEqual(await pass(2000), []);
  client.link.connection = newConnection();
  left = 0;
  client.duties.start();
  assert.deepEqual(await pass(2100), [2000]);
  client.disconnectRealtime();
});
