/*
 * Drives the wallet routes over HTTP against one server that all tests share. Before each test two
 * new users are made and the sender gets 100 tovels, so balances start from known numbers although
 * the store is never emptied. Events meant for live connections land in an array instead, where a
 * test can compare them with what the wallets say.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, test } from 'node:test';
import { walletRoutes } from '../../src/http/wallet/index.ts';
import { DOMAIN, startFixture } from './fixture.ts';

const frames: unknown[] = [];
const server = await startFixture(walletRoutes, {
  cfg: { admins: ['root:here.test'] },
  replace: { live: { notifyEvent: (...args) => frames.push(args) } },
});
after(() => server.close());

let ann: ReturnType<typeof server.user>;
let bob: ReturnType<typeof server.user>;
let count = 0;
beforeEach(() => {
  // Emptied in place, because the replaced notifyEvent keeps pushing to this same array.
  frames.length = 0;
  // The rising number gives each test wallets without a past.
  ann = server.user(`ann${++count}`);
  bob = server.user(`bob${count}`);
  server.store.credit(ann.userId, 100);
});
/**
 * The default is evaluated at each call, so it takes the token of the current test's ann.
 */
const post = (path: string, body: object, { token } = ann) =>
  server.request('POST', `tovels/${path}`, { token, body });

test('tovels go from one wallet to the other, and the recipient is told', async () => {
  // The amount may be a string and loses its fraction: '10.9' moves 10, which leaves 90 of 100.
  const { body } = await post('send', { to: bob.userId, amount: '10.9', note: 'tea' });
  assert.deepEqual(body, { ok: true, balance: 90 });
  const received = await server.request('GET', 'wallet', { token: bob.token });
  const at = server.clock.now;
  assert.deepEqual(received.body, {
    balance: 10,
    tx: [{ kind: 'receive', from: ann.userId, note: 'tea', amount: 10, at }],
  });
  assert.deepEqual(frames, [[bob.userId, { type: 'tovels', from: ann.userId, amount: 10, note: 'tea' }]]);

  assert.equal((await post('send', { to: ann.userId, amount: 5 })).body.balance, 90, 'to oneself');
  assert.equal(server.store.wallet(ann.userId).tx.length, 3);
});

test('a refused transfer moves nothing', async () => {
  // With this balance the recipient can't take even 1 more without leaving the safe integers,
  // hence the 400 for an amount of 1. The sender's own balance is judged earlier: 101 gets the
  // answer about too few tovels, though it would not fit either.
  server.store.credit(bob.userId, Number.MAX_SAFE_INTEGER);
  const wallets = () => [ann, bob].map(({ userId }) => server.store.wallet(userId));
  const before = wallets();
  for (const [to, amount, status, error] of [
    [bob.userId, 0.5, 400, 'Некорректная сумма'],
    [bob.userId, 'many', 400, 'Некорректная сумма'],
    [bob.userId, -1, 400, 'Некорректная сумма'],
    [bob.userId, '1e999', 400, 'Некорректная сумма'],
    [bob.userId, 1, 400, 'Некорректная сумма'],
    [`nobody:${DOMAIN}`, 1, 404, 'Получатель не найден'],
    ['carl:elsewhere.test', 1, 404, 'Получатель не найден'],
    [undefined, 1, 404, 'Получатель не найден'],
    [bob.userId, 101, 500, 'Недостаточно 🪙 на балансе'],
  ] as const) {
    const reply = await post('send', { to, amount });
    assert.deepEqual([reply.status, reply.body.error], [status, error], `${to} ${amount}`);
  }
  // Both wallets are compared whole, so a stray history entry fails the test as much as a changed
  // balance.
  assert.deepEqual([wallets(), frames], [before, []]);
});

test('a top-up is marked as a demonstration; only administrators give tovels', async () => {
  assert.deepEqual((await post('buy', { amount: 7 })).body, { ok: true, balance: 107, demo: true });
  // No account was made under this name, yet a grant reaches it, unlike a transfer to an unknown
  // recipient.
  const to = `later:${DOMAIN}`;
  assert.equal((await post('grant', { to, amount: 3 })).status, 403);
  assert.deepEqual((await post('grant', { to, amount: 3 }, server.user('root'))).body, {
    ok: true,
    to,
    balance: 3,
  });
  for (const path of ['send', 'buy', 'grant'])
    assert.equal((await post(path, {}, { userId: '', token: '' })).status, 401);
});
