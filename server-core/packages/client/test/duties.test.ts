import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { newConnection } from '../src/client/realtime/connection.ts';
import { pass, settled } from './support/clock.ts';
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
    // As whatever fails does, also within the try.
    client.duties.doSoon('roomMessages');
    return left;
  };
  async function triesUntil(until: number): Promise<number[]> {
    for (; seconds < until; seconds++) {
      await settled();
      t.mock.timers.tick(1000);
    }
    await settled();
    return tries.splice(0);
  }
  client.duties.start();
  assert.deepEqual(await triesUntil(100), [0, 4, 14, 34, 74]);
  left = 2;
  client.duties.doSoon('roomMessages');
  assert.deepEqual(await triesUntil(120), [104, 109, 119], 'begins anew, and again when some of it is done');

  client.disconnectRealtime();
  assert.deepEqual(await triesUntil(2000), []);
  client.link.connection = newConnection();
  left = 0;
  client.duties.start();
  assert.deepEqual(await triesUntil(2100), [2000]);
  client.disconnectRealtime();
});

test('a question for a room’s keys that nobody hears is repeated after growing pauses, however many posts lack them', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: 1e12 });
  const client = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x' });
  let asked = 0;
  client.rooms.post = async () => {
    asked++;
    throw new Error('offline');
  };
  for (let post = 0; post < 100; post++) await client.requestChannelKeys('!r:x.org');
  assert.equal(asked, 1);
  await pass(t, 3_600_000);
  client.disconnectRealtime();
  assert.ok(asked > 5 && asked < 20, `${asked} questions in an hour`);
});
