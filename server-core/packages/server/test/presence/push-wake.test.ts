import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import type { HttpReply, HttpRequest } from '@tarvesk/platform';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { createPushWake } from '../../src/presence/index.ts';
import { Store } from '../../src/store/index.ts';

const BOB = 'bob:here';

function startWaking(store = new Store()) {
  const clock = { now: 1 };
  const open = new Set<string>();
  const requests: HttpRequest[] = [];
  const distributor = { isDown: false };
  const start = () =>
    createPushWake({
      store,
      live: { openDevices: () => open },
      http: {
        async request(request) {
          requests.push(request);
          if (distributor.isDown) throw new Error('down');
          return { status: 200 } as HttpReply;
        },
      },
      now: () => clock.now,
    });
  const waking = start();
  const woken = () => requests.splice(0).map(({ url }) => new URL(url).pathname.slice(1));
  return {
    ...waking,
    store,
    /** Sends Bob a message, or a copy for one of his devices. */
    write(toDevice?: string, to = BOB): void {
      waking.wakePush(to, store.appendHistory(to, { envelope: { from: 'ann:here', to, toDevice } }));
    },
    start,
    clock,
    open,
    requests,
    distributor,
    woken,
    /** Lets time pass, and gives the devices that are woken meanwhile. */
    async after(t: TestContext, ms: number) {
      await settled();
      t.mock.timers.tick(ms);
      return woken();
    },
  };
}

test('a sleeping device is woken for a message, without content and at most once in four seconds', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { store, registerPush, wakeClosed, write, open, requests, woken, after } = startWaking();
  for (const device of ['a', 'b', 'c', 'd']) registerPush(BOB, device, `https://push.test/${device}`);
  registerPush('bobby:here', 'x', 'https://push.test/x');
  open.add('a');
  write();
  assert.deepEqual([requests[0]?.method, requests[0]?.body], ['POST', 'wake']);
  assert.deepEqual(woken(), ['b', 'c', 'd']);
  assert.deepEqual(await after(t, 3999), []);
  write();
  write('c');
  open.add('d');
  assert.deepEqual(woken(), []);
  assert.deepEqual(await after(t, 1), ['b', 'c'], 'd listens now');
  assert.deepEqual(await after(t, 4000), []);

  const endSockets = async () => {
    open.clear();
    for (const device of ['a', 'b', 'c', 'd']) wakeClosed(BOB, device);
    assert.deepEqual(woken(), [], 'they may be back at once');
    return after(t, 4000);
  };
  store.ackDevice(BOB, 'c', store.historyHead(BOB));
  assert.deepEqual(await endSockets(), ['a', 'b', 'd'], 'their lines may have been dead');
  await after(t, 4000);
  assert.deepEqual(await endSockets(), [], 'a phone that can store nothing would be woken for ever');
});

test('a phone is woken again after its distributor was down', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { registerPush, forgetPush, write, open, distributor, woken, after } = startWaking();
  for (const device of ['a', 'b', 'c']) registerPush(BOB, device, `https://push.test/${device}`);
  distributor.isDown = true;
  write();
  assert.deepEqual(woken(), ['a', 'b', 'c']);
  open.add('b');
  forgetPush(BOB, 'c');
  assert.deepEqual(await after(t, 59_999), []);
  assert.deepEqual(await after(t, 1), ['a']);
  distributor.isDown = false;
  assert.deepEqual(await after(t, 60_000), ['a']);
  assert.deepEqual(await after(t, 60_000), []);

  distributor.isDown = true;
  write();
  let tries = 0;
  while ((await after(t, 60_000)).length > 0) tries++;
  assert.equal(tries, 60, 'one that is gone for good');
});

test('of a warning every device hears that is still signed in, also after a restart', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { registerPush, forgetPush, start, open, woken } = startWaking();
  for (const device of ['a', 'b', 'c']) registerPush(BOB, device, `https://push.test/${device}`);
  open.add('a');
  registerPush(BOB, 'b', '');
  start().wakeAll(BOB);
  assert.deepEqual(woken(), ['a', 'c']);
  forgetPush(BOB);
  start().wakeAll(BOB);
  assert.deepEqual(woken(), []);
});

test('a store that fails, or is closed, ends nothing', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { store, registerPush, wakeClosed, write, woken } = startWaking();
  registerPush(BOB, 'a', 'https://push.test/a');
  write();
  write();
  wakeClosed(BOB, 'a');
  store.close();
  t.mock.timers.tick(4000);
  assert.deepEqual(woken(), ['a']);
});

test('only the newest 32 devices of a user are woken', () => {
  const { registerPush, write, woken } = startWaking();
  for (let i = 0; i < 33; i++) registerPush(BOB, `d${i}`, `https://push.test/${i}`);
  write();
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

  const { store, registerPush, write, forgetPush, woken } = startWaking(new Store(path));
  t.after(() => store.close());
  registerPush(BOB, 'b', 'https://push.test/b');
  write();
  assert.deepEqual(woken(), ['a', 'b']);
  assert.equal(store._meta('push:endpoints'), older);
  forgetPush(BOB);
  assert.deepEqual(Object.keys(JSON.parse(store._meta('push:endpoints') ?? '')), ['carol:here\u0000c']);
  write(undefined, 'carol:here');
  assert.deepEqual(woken(), ['c']);
});
