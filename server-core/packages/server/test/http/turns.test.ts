/** One user asks much at once, and what is read for it takes long. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FEDERATION } from '@tarvesk/wire';
import { openWholeHome } from '../whole-home.ts';

const [AT_ONCE, READING_MS] = [8, 3];

test('an account with a large record keeps nobody else from his turn, whatever it asks', async (t) => {
  const { home, routes, port, close } = await openWholeHome({ domain: 'one.test' });
  t.after(close);
  const { store } = home;
  store.createAccount('ann:one.test', { salt: '', hash: '' });
  store.putToken('ann', 'ann:one.test');

  let [readings, most] = [0, 0];
  const { getAccount } = store;
  t.mock.method(store, 'getAccount', (userId: string) => {
    // Others have their turn between two turns of the event loop.
    if (readings === 0)
      setImmediate(() => {
        readings = 0;
      });
    most = Math.max(most, ++readings);
    for (const until = performance.now() + READING_MS; performance.now() < until; );
    return getAccount(userId);
  });

  const rude: string[] = [];
  for (const { method, path } of routes) {
    if (path.startsWith(FEDERATION)) continue;
    most = 0;
    const ask = async () => {
      const reply = await fetch(`http://127.0.0.1:${port}${path.replace('*', 'x')}`, {
        method: method === '*' ? 'GET' : method,
        headers: { authorization: 'Bearer ann' },
        ...((method === 'POST' || method === 'PUT') && { body: '{}' }),
      });
      await reply.arrayBuffer();
    };
    await Promise.all(Array.from({ length: AT_ONCE }, ask));
    if (most > AT_ONCE / 2) rude.push(`${method} ${path}: ${most}`);
  }
  assert.deepEqual(rude, []);
});
