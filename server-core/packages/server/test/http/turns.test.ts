/** One user asks much at once, and what is read for it takes long. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FEDERATION } from '@tarvesk/wire';
import { slowAccounts } from '../slow-accounts.ts';
import { openWholeHome } from '../whole-home.ts';

const AT_ONCE = 8;

test('an account with a large record keeps nobody else from his turn, whatever it asks', async (t) => {
  const { home, routes, port, close } = await openWholeHome({ domain: 'one.test' });
  t.after(close);
  home.store.createAccount('ann:one.test', { salt: '', hash: '' });
  home.store.putToken('ann', 'ann:one.test');
  // Has to wrap the store before the first request, or its reads would go uncounted.
  const readAtOnce = slowAccounts(t, home.store);

  const rude: string[] = [];
  // Routes are tried one after another, so that the highest count belongs to the route just asked.
  for (const { method, path } of routes) {
    if (path.startsWith(FEDERATION)) continue;
    const ask = async () => {
      const reply = await fetch(`http://127.0.0.1:${port}${path.replace('*', 'x')}`, {
        method: method === '*' ? 'GET' : method,
        headers: { authorization: 'Bearer ann' },
        ...((method === 'POST' || method === 'PUT') && { body: '{}' }),
      });
      // Reading the body to its end makes sure the request is over before the count is taken.
      await reply.arrayBuffer();
    };
    await Promise.all(Array.from({ length: AT_ONCE }, ask));
    const most = readAtOnce();
    // Of eight requests at once, four may be reading together; five put the route on the list.
    if (most > AT_ONCE / 2) rude.push(`${method} ${path}: ${most}`);
  }
  assert.deepEqual(rude, []);
});
