import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Envelope } from '@tarvesk/wire';
import { ANN, BOB, message, startLiveServer } from '../realtime/fixture.ts';
import { drainOne, historyOf } from '../store/reading.ts';

const EVE = 'eve:here';

test('what each envelope to a user of this server leads to', async (t) => {
  const home = await startLiveServer(t);
  const { store, counted, wakes } = home;
  home.login(BOB);
  store.putPrivacy(BOB, { blocked: [EVE] });
  store.markPurged(BOB, ['wiped']);

  const cases: [string, Partial<Envelope>, boolean, effects: string][] = [
    ['a new message', {}, true, 'stored counted woken contact'],
    ['the same again', {}, false, ''],
    ['its copy for a device', { toDevice: 'd' }, true, 'stored woken'],
    ['the copy asked for again', { toDevice: 'd', redeliver: true }, true, 'stored woken'],
    ['the same id from somebody else', { from: 'dan:far' }, true, 'stored counted woken contact'],
    ['no id at all', { msgId: undefined }, true, 'stored woken'],
    ['no id again', { msgId: undefined }, true, 'stored woken'],
    ['a blocked sender', { msgId: 'm2', from: EVE }, true, ''],
    ['the same sender in a room', { msgId: 'm3', from: EVE, roomId: 'r' }, true, 'stored counted woken'],
    [
      'the same sender in a room that nobody vouches for',
      { msgId: 'm3x', from: EVE, roomId: 'invented' },
      true,
      '',
    ],
    ['his key for what he writes there', { msgId: 'm3k', from: EVE, kind: 'ek-share' }, true, 'stored'],
    [
      'his key of megabytes',
      { msgId: 'm3l', from: EVE, kind: 'ek-share', share: 'x'.repeat(1_000_000) },
      true,
      '',
    ],
    ['a message of a wiped chat', { msgId: 'wiped', redeliver: true }, true, ''],
    ['key exchange', { msgId: 'm4', kind: 'ek-request', from: 'new:far' }, true, 'stored'],
    ['a copy for own devices', { msgId: 'm5', from: BOB }, true, 'stored'],
    ['an unknown recipient', { to: 'nobody:here' }, false, ''],
  ];
  for (const [name, fields, result, effects] of cases) {
    const envelope = message(fields);
    const before = [store.historyHead(BOB), counted.delivered, wakes.length, store.peersOf(BOB).length];
    assert.equal((await home.delivery.deliverLocal(envelope)).isNew, result, name);
    const after = [store.historyHead(BOB), counted.delivered, wakes.length, store.peersOf(BOB).length];
    const seen = ['stored', 'counted', 'woken', 'contact'].filter((_, i) => after[i] !== before[i]);
    assert.equal(seen.join(' '), effects, name);
  }
  assert.deepEqual(await home.delivery.deliver(message({ from: EVE })), { delivered: true });
});

test('a text comes before what another homeserver brings by the thousand', async (t) => {
  const { store, delivery, login } = await startLiveServer(t);
  login(BOB);
  const brought = ['dan', 'eve', 'fay'].map((name) => message({ from: `${name}:far`, msgId: name }));
  await Promise.all([...brought, message({ msgId: 'text' })].map((one) => delivery.deliverLocal(one)));
  const stored = historyOf(store, BOB).map(({ envelope }) => envelope?.msgId);
  assert.deepEqual(stored, ['dan', 'text', 'eve', 'fay']);
});

test('a sender learns that the recipient is gone', async (t) => {
  const home = await startLiveServer(t);
  home.login(BOB);
  assert.deepEqual(await home.delivery.deliver(message({ to: 'nobody:here' })), {
    delivered: false,
    gone: 'no-such-user',
    error: 'Такого пользователя нет',
    code: 'no-such-user',
  });
  home.store.putTombstone(BOB, { at: 5, state: 'memorial', diedOn: '2025-12-01' });
  assert.deepEqual(await home.delivery.deliver(message()), {
    delivered: false,
    gone: 'user-memorial',
    error: 'Аккаунт в память о пользователе — писать нельзя',
    code: 'user-memorial',
    deletedAt: 5,
    diedOn: '2025-12-01',
  });
  assert.deepEqual(home.delivery.goneInfo(BOB, 'user-memorial'), {
    state: 'user-memorial',
    deletedAt: 5,
    diedOn: '2025-12-01',
  });
  home.elsewhere.send = async () => ({ ok: false, queued: true, stale: true, since: 7 });
  assert.deepEqual(await home.delivery.deliver(message({ to: 'far:away' })), {
    delivered: false,
    queued: true,
    stale: true,
    since: 7,
  });
});

test('the fate of a direct message reaches the sender now and later', async (t) => {
  const home = await startLiveServer(t);
  const ann = await home.connect(ANN, { device: 'd', ack: '1' });
  await ann.take();
  const lost = message({ to: 'far:away' });
  for (const other of [
    { roomId: 'r' },
    { to: ANN },
    { rekey: 1 },
    { selfsync: 1 },
    { from: 'dan:far' },
    { msgId: '' },
  ]) {
    home.delivery.dlvNotify({ ...lost, ...other }, 'expired');
  }
  home.delivery.dlvNotify(lost, 'gone', 'user-deleted');
  const record = {
    peer: 'far:away',
    msgIds: ['m1'],
    state: 'gone',
    code: 'user-deleted',
    at: home.clock.now,
  };
  const id = home.store.lastQueued();
  assert.deepEqual(await ann.take(), [{ type: 'dlv', ...record, qid: id }]);
  assert.deepEqual(drainOne(home.store, 'dlv', ANN, 'd'), [{ ...record, _qid: id }]);
});

test('media of some kinds may be kept from all but a few senders', async (t) => {
  const { store, delivery } = await startLiveServer(t);
  const open = { voice: true, photo: true, video: true, file: true };
  assert.deepEqual(delivery.mediaPolicyFor(BOB, ANN), open);
  store.putPrivacy(BOB, { mediaDeny: { voice: true }, mediaAllow: [ANN] });
  assert.deepEqual(delivery.mediaPolicyFor(BOB, ANN), open);
  assert.deepEqual(delivery.mediaPolicyFor(BOB, EVE), { ...open, voice: false });
  assert.deepEqual(delivery.mediaPolicyFor(BOB, null), { ...open, voice: false });
});
