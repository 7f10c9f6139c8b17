import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { HttpRequest } from '@tarvesk/platform';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { createPushWake } from '../../src/presence/index.ts';
import { Store } from '../../src/store/index.ts';

const BOB = 'bob:here';

function startWaking(store = new Store()) {
  const clock = { now: 1 };
  const open = new Set<string>();
  const requests: HttpRequest[] = [];
  const start = () =>
    createPushWake({
      store,
      live: { openDevices: () => open },
      http: {
        async request(request) {
          requests.push(request);
          throw new Error('distributor down');
        },
      },
      now: () => clock.now,
    });
  return {
    ...start(),
    store,
    start,
    clock,
    open,
    requests,
    woken: () => requests.splice(0).map(({ url }) => new URL(url).pathname.slice(1)),
  };
}

test('sleeping devices are woken without content, each at most once in four seconds', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { store, registerPush, forgetPush, wakePush, wakeAll, start, open, requests, woken } = startWaking();
  for (const device of ['a', 'b', 'c']) registerPush(BOB, device, `https://push.test/${device}`);
  registerPush('bobby:here', 'x', 'https://push.test/x');
  open.add('a');
  wakePush(BOB);
  assert.deepEqual([requests[0]?.method, requests[0]?.body], ['POST', 'wake']);
  assert.deepEqual(woken(), ['b', 'c']);
  const { seq } = store.appendHistory(BOB, { envelope: { from: 'ann:here', to: BOB, msgId: 'm' } });
  store.ackDevice(BOB, 'b', seq);
  t.mock.timers.tick(3999);
  wakePush(BOB);
  assert.deepEqual(woken(), []);
  t.mock.timers.tick(1);
  assert.deepEqual(woken(), ['c'], 'b has taken all, and sleeps again');
  wakePush(BOB, 'c');
  t.mock.timers.tick(4000);
  assert.deepEqual(woken(), [], 'c has ended before it stored the text, for which it was woken already');
  wakePush(BOB, 'c');
  woken();
  wakeAll(BOB);
  wakePush(BOB);
  assert.deepEqual(woken(), ['a', 'b']);
  t.mock.timers.tick(4000);
  assert.deepEqual(woken(), ['c'], 'a warning is no message');
  t.mock.timers.tick(4000);
  open.clear();
  wakePush(BOB, 'a');
  assert.deepEqual(woken(), ['a']);

  registerPush(BOB, 'c', '');
  assert.deepEqual(woken(), ['c'], 'a last time');
  start().wakePush(BOB);
  assert.deepEqual(woken(), ['a', 'b'], 'endpoints survive a restart');
  open.add('b');
  start().wakeAll(BOB);
  assert.deepEqual(woken(), ['a', 'b'], 'a thief may have named himself after b');
  t.mock.timers.tick(4000);
  woken();
  forgetPush(BOB, 'a');
  forgetPush(BOB);
  assert.deepEqual(woken(), ['a', 'b']);
  start().wakeAll(BOB);
  assert.deepEqual(woken(), []);
});

test('only the newest 32 devices of a user are woken', () => {
  const { registerPush, wakePush, woken } = startWaking();
  for (let i = 0; i < 33; i++) registerPush(BOB, `d${i}`, `https://push.test/${i}`);
  assert.deepEqual(woken(), ['0']);
  wakePush(BOB);
  assert.deepEqual([woken().length, woken().includes('0')], [32, false]);
});

for (const [endpoint, text] of [
  ['no address', 'Некорректный endpoint'],
  ['too long to be read '.repeat(200), 'endpoint слишком длинный'],
  ['http://push.test/', 'endpoint должен быть https'],
  [`https://push.test/${'x'.repeat(2048)}`, 'endpoint слишком длинный'],
  ['https://10.0.0.1/', 'Некорректный endpoint'],
  ['https://[::1]/', 'Некорректный endpoint'],
] as const)
  test(`refused endpoint: ${endpoint.slice(0, 30)}`, () => {
    assert.throws(() => startWaking().registerPush(BOB, 'd', endpoint), { message: text, status: 400 });
  });

test('what an older version has kept of all users is taken over, and stays for it until an account ends', (t) => {
  const path = join(emptyFolder(t), 'store.sqlite');
  const record = (device: string) => ({ endpoint: `https://push.test/${device}`, ts: 1 });
  const older = JSON.stringify({ [`${BOB}\u0000a`]: record('a'), 'carol:here\u0000c': record('c') });
  const before = new Store(path);
  before._meta('push:endpoints', older);
  before._once("DELETE FROM meta WHERE k = 'migration:wake-rows'").run();
  before.close();

  const { store, registerPush, wakePush, forgetPush, woken } = startWaking(new Store(path));
  t.after(() => store.close());
  registerPush(BOB, 'b', 'https://push.test/b');
  wakePush(BOB);
  assert.deepEqual(woken(), ['a', 'b']);
  assert.equal(store._meta('push:endpoints'), older);
  forgetPush(BOB);
  assert.deepEqual(Object.keys(JSON.parse(store._meta('push:endpoints') ?? '')), ['carol:here\u0000c']);
  wakePush('carol:here');
  assert.deepEqual(woken(), ['c']);
});
