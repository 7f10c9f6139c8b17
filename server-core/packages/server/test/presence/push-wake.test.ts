import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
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
  const waking = start();
  return {
    ...waking,
    store,
    /** A message to Bob, or a copy for one of his devices. Returns its position. */
    write(toDevice?: string, to = BOB): number {
      const entry = store.appendHistory(to, { envelope: { from: 'ann:here', to, toDevice } });
      waking.wakePush(to, entry);
      return entry.seq;
    },
    start,
    clock,
    open,
    requests,
    woken: () => requests.splice(0).map(({ url }) => new URL(url).pathname.slice(1)),
  };
}

test('a sleeping device is woken once for each message, without content and at most once in four seconds', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { store, registerPush, wakeClosed, write, open, requests, woken } = startWaking();
  for (const device of ['a', 'b', 'c', 'd']) registerPush(BOB, device, `https://push.test/${device}`);
  registerPush('bobby:here', 'x', 'https://push.test/x');
  open.add('a');
  const first = write();
  assert.deepEqual([requests[0]?.method, requests[0]?.body], ['POST', 'wake']);
  assert.deepEqual(woken(), ['b', 'c', 'd']);
  store.ackDevice(BOB, 'b', first);
  t.mock.timers.tick(3999);
  const second = write();
  write('c');
  store.ackDevice(BOB, 'd', second);
  assert.deepEqual(woken(), []);
  t.mock.timers.tick(1);
  assert.deepEqual(woken(), ['b', 'c'], 'd has taken all');

  t.mock.timers.tick(4000);
  const endSockets = () => {
    open.clear();
    for (const device of ['a', 'b', 'c', 'd']) wakeClosed(BOB, device);
    assert.deepEqual(woken(), [], 'they may be back at once');
    t.mock.timers.tick(4000);
    return woken();
  };
  store.ackDevice(BOB, 'c', first);
  assert.deepEqual(endSockets(), ['a', 'b', 'c'], 'a seemed to listen, and their lines may have broken');
  t.mock.timers.tick(4000);
  assert.deepEqual(endSockets(), ['a', 'c'], 'b has been woken twice for the same');
  t.mock.timers.tick(4000);
  assert.deepEqual(endSockets(), [], 'whoever can store nothing would be woken for ever');

  wakeClosed(BOB, 'a');
  write('a');
  assert.deepEqual(woken(), ['a']);
  t.mock.timers.tick(8000);
  assert.deepEqual(woken(), [], 'it has been woken since its socket ended');
});

test('a phone is woken again after its distributor was down, unless it came by itself', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { store, registerPush, forgetPush, write, woken } = startWaking();
  for (const device of ['a', 'b', 'c']) registerPush(BOB, device, `https://push.test/${device}`);
  const wokenAfter = async (ms: number) => {
    await settled();
    t.mock.timers.tick(ms);
    return woken();
  };
  const first = write();
  assert.deepEqual(await wokenAfter(4000), ['a', 'b', 'c']);
  store.ackDevice(BOB, 'b', first);
  forgetPush(BOB, 'c');
  assert.deepEqual(woken(), ['c'], 'a last time');
  assert.deepEqual(await wokenAfter(56_000), ['a']);
  assert.deepEqual(await wokenAfter(600_000), ['c', 'a'], 'that last time is owed as well');
  assert.deepEqual(await wokenAfter(3_600_000), ['c', 'a']);
  assert.deepEqual(await wokenAfter(3_600_000), [], 'a distributor that is gone for good');
});

test('of a warning every device hears, soon after a message too, and one that is signed out a last time', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { store, registerPush, forgetPush, wakeAll, write, start, open, woken } = startWaking();
  for (const device of ['a', 'b']) registerPush(BOB, device, `https://push.test/${device}`);
  open.add('a');
  store.ackDevice(BOB, 'b', write());
  woken();
  wakeAll(BOB);
  assert.deepEqual(woken(), ['a'], 'a thief may have named himself after it');
  write();
  open.add('b');
  t.mock.timers.tick(4000);
  assert.deepEqual(woken(), ['b']);
  t.mock.timers.tick(4000);
  assert.deepEqual(woken(), []);

  start().wakeAll(BOB);
  assert.deepEqual(woken(), ['a', 'b'], 'endpoints survive a restart');
  registerPush(BOB, 'a', '');
  assert.deepEqual(woken(), ['a']);
  forgetPush(BOB);
  assert.deepEqual(woken(), ['b']);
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
  assert.deepEqual(woken(), ['0']);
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
