import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ChatQueue, TOMB_MAX, TOMB_TTL_MS } from '../src/chat-queue.ts';
import { cmpVer, nodeVerInfo } from '../src/node-version.ts';
import { createSoundGate } from '../src/sound-gate.ts';

test('a history page that a deletion overtook is stale; one that waited behind it is not', async () => {
  const queue = new ChatQueue();
  const order: string[] = [];
  const step = (name: string) => async () => {
    await new Promise(setImmediate);
    order.push(name);
    return name;
  };
  const overtaken = queue.run(7, 'history', step('early page'));
  const reading = queue.run('7', 'read', step('read mark'));
  await new Promise(setImmediate);
  const waiting = queue.run('7', 'history', step('waiting page'));
  const deletion = queue.run('7', 'delete', async () => {
    order.push('deletion');
    throw new Error('offline');
  });
  const late = queue.run('7', 'history', step('late page'));
  assert.equal(queue.deleting(7), true);
  assert.equal(queue.deleting('8'), false);
  await assert.rejects(deletion, /offline/);
  assert.equal(queue.deleting(7), false);
  assert.deepEqual(await Promise.all([overtaken, reading, waiting, late]), [
    { stale: true },
    'read mark',
    'waiting page',
    'late page',
  ]);
  assert.deepEqual(order, ['early page', 'read mark', 'waiting page', 'deletion', 'late page']);
});

test('a deleted message stays away for 30 days, also after a restart', () => {
  let now = 1000;
  const options = { now: () => now };
  const before = new ChatQueue(options);
  before.tombstone('__proto__', 'a');
  before.tombstone('chat', 'b', 500);
  const queue = ChatQueue.fromJSON(JSON.parse(JSON.stringify(before)), options);
  assert.deepEqual(queue.filterPage('__proto__', [{ msgId: 'a' }, { id: 'b' }]), [{ id: 'b' }]);
  now = 500 + TOMB_TTL_MS;
  assert.equal(queue.isTombstoned('chat', 'b'), true);
  now++;
  assert.equal(queue.isTombstoned('chat', 'b'), false);
  assert.deepEqual(Object.keys(queue.toJSON()), ['__proto__']);
  for (let i = 0; i <= TOMB_MAX; i++) queue.tombstone('full', i);
  assert.deepEqual([queue.isTombstoned('full', 0), queue.isTombstoned('full', 1)], [false, true]);
  assert.deepEqual(ChatQueue.fromJSON('nonsense').toJSON(), {});
});

test('many messages ring seldom, a mention always, and a silence starts anew', () => {
  let now = 0;
  const gate = createSoundGate({ now: () => now });
  for (const [second, force, rings, quietUntil] of [
    [1, false, true, 16],
    [6, false, false, 16],
    [17, false, true, 47],
    [21, false, false, 47],
    [30, true, true, 90],
    [91, false, true, 211],
    [211, false, true, 331],
    [331, false, true, 451],
    [451.001, false, true, 466.001],
    // The device's clock was put back.
    [100, false, true, 115],
  ] as const) {
    now = second * 1000;
    assert.equal(gate.shouldRing({ force }), rings, `at ${second} s`);
    assert.equal(gate.state().quietUntil, quietUntil * 1000, `at ${second} s`);
  }
  gate.reset();
  assert.equal(gate.shouldRing(), true);
});

for (const [own, newest, ver, outdated] of [
  ['2.1.12', '2.1.13', 'v2.1.12', true],
  [' V2.1.13 ', 'v2.1.13', 'v2.1.13', false],
  ['2.1.9', '2.1.10', 'v2.1.9', true],
  ['2.2', '2.1.13', 'v2.2', false],
  ['2.1', undefined, 'v2.1', false],
  [null, '2.1.13', '', false],
] as const) {
  test(`node ${own}, newest ${newest}`, () => assert.deepEqual(nodeVerInfo(own, newest), { ver, outdated }));
}

test('versions compare by their numbers', () => {
  assert.deepEqual(
    [cmpVer('2.1', '2.1.0'), cmpVer('2.1.0-beta', '2.1.0'), cmpVer('2.1.0-1', '2.1.0'), cmpVer(null, '0.1')],
    [0, 0, 1, -1],
  );
});
