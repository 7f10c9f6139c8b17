import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QueueKind } from '@tarvesk/wire';
import { emptyFolder } from '../../../../../tests/folder.ts';
import { type OutboxItem, Store } from '../../src/store/index.ts';
import { total } from '../steps.ts';
import { drainOne, outboxOf, queuedFor } from './reading.ts';

const ANN = 'ann:x.org';
const BOB = 'bob:x.org';
const DAY = 86_400_000;
const clock = { now: 1_700_000_000_000 };
const open = (path = '') => new Store(path, { now: () => clock.now });

test('a full queue drops its oldest records, of that user only', () => {
  const store = open();
  store.pushReceipt(BOB, { n: 'bob' });
  store._tx(() => {
    for (let n = 0; n < 1500; n++) store.pushReceipt(ANN, { n });
  });
  const waiting = drainOne(store, 'receipt', ANN);
  assert.ok(waiting.length >= 1000 && waiting.length <= 1100, `${waiting.length}`);
  assert.equal(waiting.at(-1)?.n, 1499);
  assert.equal(drainOne(store, 'receipt', BOB).length, 1);
});

test('a newer record takes the place of a waiting one and reaches devices again', () => {
  const store = open();
  const drained = (kind: QueueKind) => drainOne(store, kind, ANN, 'd1');
  store.pushInvite(ANN, { id: 'r1', title: 'old' });
  assert.equal(drained('invite').length, 1);
  store.pushInvite(ANN, { id: 'r1', title: 'new' });
  assert.deepEqual(
    drained('invite').map((room) => room.title),
    ['new'],
  );
  assert.equal(drainOne(store, 'invite', ANN, 'd2').length, 1);

  for (const toDevice of ['d1', 'd1', 'd2']) store.pushEdit(ANN, { msgId: 'm', envelope: { toDevice } });
  for (const from of [BOB, BOB, 'eve:x.org']) store.pushEdit(ANN, { msgId: 'm', envelope: { from } });
  assert.equal(drained('edit').length, 4, 'nobody’s edit takes the place of another’s');
  for (const from of [BOB, BOB, 'eve:x.org']) store.pushKeyReq(ANN, { roomId: 'r1', from });
  assert.equal(drained('keyReq').length, 2);
});

test('a new device starts with the last day', () => {
  const store = open();
  store.pushReceipt(ANN, { n: 'old' });
  clock.now += DAY + 1;
  store.pushReceipt(ANN, { n: 'new' });
  const read = () => drainOne(store, 'receipt', ANN, 'd1', { advance: false }).map((record) => record.n);
  assert.deepEqual(read(), ['new']);
  assert.equal(store.getCursor(ANN, 'd1', 'q:receipt'), 1);
  clock.now += 2 * DAY;
  assert.deepEqual(read(), ['new'], 'and keeps what it has not confirmed');
  assert.equal(store.ackQueue(ANN, 'd1', 'receipt', 2), 2);
  assert.deepEqual(read(), []);
  assert.equal(queuedFor(store, 'receipt', ANN).length, 2);
});

test('drains are bounded and go on where they stopped', () => {
  const store = open();
  store._tx(() => {
    for (let n = 0; n < 4; n++) store.pushEdit(ANN, { msgId: n, n });
  });
  const count = (limit: number) => drainOne(store, 'edit', ANN, null, { limit, advance: false }).length;
  assert.deepEqual([count(0), count(3)], [4, 3]);
  assert.equal(drainOne(store, 'edit', ANN, null, { maxBytes: 1 }).length, 1);
  assert.equal(drainOne(store, 'edit', ANN)[0]?.n, 1);
});

test('all kinds are drained at once as one by one', () => {
  const store = open();
  store.pushReceipt(ANN, { n: 1 });
  const drain = () => store.drainQueues(ANN, 'd1');
  assert.equal(drain().receipt.length, 1);
  store.pushDlv(ANN, { n: 2 });
  const { receipt, dlv } = drain();
  assert.deepEqual([receipt, dlv.map((record) => record.n)], [[], [2]]);
  assert.deepEqual(Object.values(drain()).flat(), []);
});

test('cursors only move forward and stay readable', () => {
  const store = open();
  assert.equal(store.getAck(ANN, 'd1'), null);
  for (const [position, expected] of [
    [-3, 0],
    ['x', 0],
    [5.9, 5],
    [2, 5],
    [2 ** 60, Number.MAX_SAFE_INTEGER],
  ] as const) {
    assert.equal(store.ackDevice(ANN, 'd1', position), expected, String(position));
    assert.equal(store.getAck(ANN, 'd1'), expected);
  }
  assert.equal(store.isAckMode(ANN, 'd1'), false);
  store.setAckMode(ANN, 'd1');
  assert.deepEqual([store.isAckMode(ANN, 'd1'), store.isAckMode(ANN, null)], [true, false]);
});

test('old records leave; what changes stored messages waits half a year', () => {
  const store = open();
  store.appendHistory(ANN, { envelope: { type: 'message', to: ANN, from: BOB, msgId: 'held' } });
  for (const msgId of ['held', 'gone']) store.pushEdit(ANN, { msgId, envelope: { from: BOB } });
  store.pushDeletion(ANN, {});
  store.pushReceipt(ANN, {});
  store.pushConvPurge(ANN, {});
  store.pushInvite(ANN, { id: '!r:x' });
  store.pushDlv(ANN, { msgIds: ['never sent'] });
  clock.now += 15 * DAY;
  assert.equal(total(store.pruneQueues()), 1);
  assert.deepEqual(
    queuedFor(store, 'edit', ANN).map(({ msgId }) => msgId),
    ['held'],
  );
  clock.now += 166 * DAY;
  assert.equal(total(store.pruneQueues()), 6);
});

test('long requests that have expired are given up a few at a time', () => {
  const store = open();
  const body = { text: 'x'.repeat(1024 * 1024) };
  for (const id of ['a', 'b', 'c'])
    store.enqueueOutbox({ id, domain: 'gone.org', path: '/p', body, at: 1, attempts: 1 });
  assert.deepEqual(
    [1, 2, 3, 4].map(() => store.pruneOutbox(DAY).length),
    [1, 1, 1, 0],
  );
});

test('the outbox survives a restart in its order', (t) => {
  const folder = emptyFolder(t);
  const path = join(folder, 'store.db');
  const store = open(path);
  const item = (id: string, at: number): OutboxItem => ({
    id,
    domain: 'y.org',
    path: '/p',
    body: {},
    at,
    attempts: 1,
  });
  for (const [at, id] of ['a', 'b', 'c', 'd', 'e'].entries()) store.enqueueOutbox(item(id, at + 1));
  const end = store.outboxEnd();
  store.enqueueOutbox(item('later', 9));
  store.removeOutbox('a');
  store.countOutboxTry('d');
  const walked: string[] = [];
  for (
    let next = store.nextOutbox('y.org', 0, end);
    next;
    next = store.nextOutbox('y.org', next.place, end)
  ) {
    walked.push(next.id);
  }
  assert.deepEqual(walked, ['b', 'c', 'd', 'e']);
  assert.deepEqual(
    [store.pruneOutbox(4, 1), store.pruneOutbox(4), store.pruneOutbox(4)].flat().map(({ id }) => id),
    ['b', 'c'],
  );
  store.close();

  const again = open(path);
  assert.deepEqual(outboxOf(again), [{ ...item('d', 4), attempts: 2 }, item('e', 5), item('later', 9)]);
  assert.equal(again.oldestOutbox('y.org'), 4);
  again.close();
});

test('a number that a device may have seen is not given out again after a power cut or by a database that begins anew', (t) => {
  const folder = emptyFolder(t);
  const [live, saved] = [join(folder, 'live.sqlite'), join(folder, 'saved.sqlite')];
  const before = open(live);
  before.pushLoginEv(ANN, { n: 1 });
  // The copy is what the disk holds when the power fails.
  before.database.db.exec(`VACUUM INTO '${saved}'`);
  before.pushLoginEv(ANN, { n: 2 });
  const seen = drainOne(before, 'login', ANN, 'phone').at(-1)?._qid ?? 0;
  before.close();

  clock.now += 1000;
  for (const path of [saved, join(folder, 'new.sqlite')]) {
    const after = open(path);
    after.pushLoginEv(ANN, { n: 3 });
    assert.ok(Number(drainOne(after, 'login', ANN, 'phone').at(-1)?._qid) > Number(seen));
    after.close();
  }
});
