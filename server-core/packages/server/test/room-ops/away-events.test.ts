import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { turnOf } from '@tarvesk/service/shared-loop';
import type { FederationPostOptions, FederationResult } from '../../src/federation/index.ts';
import { createAwayEvents } from '../../src/room-ops/away-events.ts';
import { until } from '../federation/homeserver.ts';

const MIB = 2 ** 20;
const EVENT = { payer: ['ann', '!r:near.test'], bytes: MIB, durable: false };

for (const [what, bytes, atOnce] of [
  ['short events of a busy room have all requests that may be underway', 1000, 64],
  ['long ones leave most of them to others', MIB, 8],
] as const)
  test(`a far server hears of everything: ${what}`, async () => {
    const told: string[] = [];
    let [underway, most] = [0, 0];
    const { sendAway: send, settled } = createAwayEvents({
      async federationPost(_domain, _path, body) {
        most = Math.max(most, ++underway);
        for (let turn = 0; turn < 20; turn++) await nextTurn();
        underway--;
        const { to, ev } = body as { to: string; ev: { n: number } };
        told.push(`${ev.n} ${to}`);
        return { ok: true };
      },
    });
    const users = Array.from({ length: 200 }, (_, n) => `u${n}:far.test`);
    // Together these would be more than may wait, were each copy counted.
    for (const n of [1, 2])
      send('far.test', users, {
        ...EVENT,
        bytes,
        eventFor: () => ({ n }),
      });
    await settled();
    assert.equal(new Set(told).size, 400);
    assert.equal(most, atOnce);
  });

test('a room with people on a thousand servers leaves time to others', async () => {
  let told = 0;
  const { sendAway: send } = createAwayEvents({
    federationPost: async () => {
      for (const end = performance.now() + 0.1; performance.now() < end; );
      told++;
      return { ok: true };
    },
  });
  for (let n = 0; n < 1000; n++)
    send(`s${n}.test`, [`u:s${n}.test`], {
      ...EVENT,
      eventFor: () => ({}),
    });
  await turnOf(['ann:near.test']);
  assert.ok(told < 100, `${told} came first`);
  await until(() => told === 1000);
});

test('a post waits for the last view of a room that keeps changing, not for those before it', async () => {
  const told: string[] = [];
  const { sendAway: send } = createAwayEvents({
    async federationPost(_domain, _path, body) {
      await new Promise((resolve) => setImmediate(resolve));
      const { to, ev } = body as { to: string; ev: { n: string } };
      told.push(`${ev.n} ${to}`);
      return { ok: true };
    },
  });
  const users = Array.from({ length: 50 }, (_, n) => `u${n}:far.test`);
  const tell = (n: string, stateOf?: string) =>
    send('far.test', users, {
      ...EVENT,
      eventFor: () => ({ n }),
      stateOf,
    });
  for (let n = 0; n < 100; n++) tell(`view ${n}`, 'room');
  tell('other', 'other room');
  tell('post');
  const of = (n: string) => told.filter((line) => line.startsWith(n)).length;
  await until(() => of('post') === users.length);
  assert.deepEqual([of('view 99'), of('other')], [users.length, users.length]);
  assert.ok(told.length < 200, `${told.length} requests`);
});

test('a post comes before what many have said about others, and all of that comes too', async () => {
  const told: string[] = [];
  const { sendAway: send, settled } = createAwayEvents({
    async federationPost(_domain, _path, body) {
      await nextTurn();
      const { ev } = body as { ev: { n: string } };
      told.push(ev.n);
      return { ok: true };
    },
  });
  const users = Array.from({ length: 50 }, (_, n) => `u${n}:far.test`);
  const tell = (n: string, isRemark: boolean) =>
    send('far.test', users, { ...EVENT, bytes: 1000, eventFor: () => ({ n }), isRemark });
  for (let n = 0; n < 100; n++) tell(`comment ${n}`, true);
  tell('post', false);
  await settled();
  assert.ok(told.lastIndexOf('post') < 200, `${told.lastIndexOf('post')} requests`);
  assert.equal(told.length, 101 * users.length);
});

test('a silent server costs a bounded part of the outbox, and still gets what must arrive', async () => {
  const options: FederationPostOptions[] = [];
  let answer: FederationResult = { ok: false, queued: true };
  const { sendAway: send } = createAwayEvents({
    async federationPost(_domain, _path, _body, given = {}) {
      options.push(given);
      return given.queue || answer.ok ? answer : { ok: false };
    },
  });
  const queued = async (count: number, durable = false) => {
    options.length = 0;
    for (let n = 0; n < count; n++)
      send('far.test', ['u:far.test'], { ...EVENT, eventFor: () => ({}), durable });
    await until(() => options.length === count);
    return options.filter(({ queue }) => queue).length;
  };
  assert.ok((await queued(30)) < 20);
  assert.equal(await queued(3), 0);
  assert.equal(await queued(1, true), 1);
  answer = { ok: true };
  await queued(1);
  assert.equal(await queued(1), 1);
});

for (const [who, busy] of [
  ['a busy room', () => ['ann', 'busy']],
  ['somebody with many rooms', (n: number) => ['eve', `busy ${n}`]],
] as const)
  test(`${who} keeps the post of another one neither waiting nor out`, async () => {
    const told: unknown[] = [];
    const { sendAway: send } = createAwayEvents({
      async federationPost(_domain, _path, body) {
        await nextTurn();
        told.push((body as { ev: { roomId: string } }).ev.roomId);
        return { ok: true };
      },
    });
    const users = Array.from({ length: 50 }, (_, n) => `u${n}:far.test`);
    // More than may wait.
    for (const payer of [...Array.from({ length: 40 }, (_, n) => busy(n)), ['ann', 'quiet']])
      send('far.test', users, { ...EVENT, payer, eventFor: () => ({ roomId: payer[1] }) });
    await until(() => told.filter((roomId) => roomId === 'quiet').length === users.length);
    assert.ok(told.length < 4 * users.length, `${told.length} requests`);
  });
