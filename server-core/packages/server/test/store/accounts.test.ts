import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { tokHash } from '../../src/accounts/index.ts';
import { Store } from '../../src/store/index.ts';

const ANN = 'ann:x';
const credential = { salt: 's', hash: 'h' };
let now = 0;
let store: Store;

beforeEach(() => {
  store = new Store('', { now: () => now++ });
  now = 1000;
});

const storedTokens = () =>
  store
    ._p('SELECT token FROM tokens')
    .all()
    .map((row) => row.token);

test('patches of an account add up, and its administrator flag is found', () => {
  assert.equal(store._updateAccount(ANN, { tovelPub: 'k' }), false);
  store.createAccount(ANN, { ...credential, authV: 2 });
  store.setAdmin(ANN, true);
  store.setSeedCred(ANN, { salt: 'a', hash: 'b' });
  store.setPassword(ANN, { salt: 's2', hash: 'h2', authV: 1 });
  assert.deepEqual(store.getAccount(ANN), {
    salt: 's2',
    hash: 'h2',
    authV: 1,
    isAdmin: true,
    seedCred: { salt: 'a', hash: 'b' },
    createdAt: 1000,
    updatedAt: 1003,
  });
  assert.deepEqual(store.listAdmins(), [ANN]);
  store.setAdmin(ANN, false);
  assert.deepEqual(store.listAdmins(), []);
  assert.equal(store.countAccounts(), 1);
});

test('an account that is made anew keeps the wallet of its user', () => {
  store._p('INSERT INTO wallets VALUES (?, 50, NULL)').run(ANN);
  store.createAccount(ANN, credential);
  assert.equal(store._p('SELECT balance FROM wallets').get()?.balance, 50);
});

test('a login is found by its token only, never by what the database holds', () => {
  store.putToken('secret', ANN);
  assert.deepEqual(storedTokens(), [tokHash('secret')]);
  assert.equal(store.getToken('secret')?.userId, ANN);
  for (const token of [tokHash('secret'), '', null, 7, 'unknown']) assert.equal(store.getToken(token), null);
  assert.equal(store.getToken('secret')?.userId, ANN);

  const longest = 'x'.repeat(200);
  store.putToken(longest, ANN);
  store.putToken(`${longest}x`, ANN);
  assert.ok(store.getToken(longest));
  assert.equal(store.getToken(`${longest}x`), null);
});

test('a password change can end all other logins', () => {
  for (const token of ['a', 'b', 'c']) store.putToken(token, ANN);
  store.putToken('other', 'bob:x');
  assert.equal(store.revokeTokens(ANN, 'b'), 2);
  assert.ok(store.getToken('b'));
  assert.equal(store.revokeTokens(ANN, ''), 1);
  assert.ok(store.getToken('other'));
});

test('revoking a device ends its logins and no others', () => {
  store.putToken('phone', ANN);
  store.putToken('laptop', ANN);
  store.putDevice(ANN, 'd1', { k: 1 }, { name: 'Phone', info: { os: 'a' } });
  const addedAt = store.getDevices(ANN)[0]?.addedAt;
  assert.equal(store.bindTokenDevice('phone', 'd1'), true);
  assert.equal(store.bindTokenDevice('phone', 'd1'), false);
  store.bindTokenDevice('laptop', 'd2');

  assert.equal(store.revokeDevice(ANN, 'd1'), true);
  assert.equal(store.revokeDevice(ANN, 'd1'), false);
  assert.equal(store.getToken('phone'), null);
  assert.equal(store.getToken('laptop')?.deviceId, 'd2');
  assert.deepEqual(store.getDevices(ANN), []);
  assert.equal(store._p('SELECT bundle FROM devices WHERE deviceId = ?').get('d1')?.bundle, null);

  store.putDevice(ANN, 'd1', { k: 2 });
  assert.equal(store.getDevices(ANN)[0]?.addedAt, addedAt);
  assert.deepEqual(store.getDevices(ANN)[0]?.info, { os: 'a' });
  assert.equal(store.getDevices(ANN)[0]?.name, 'Phone');
  assert.deepEqual(store.getDevices(ANN)[0]?.bundle, { k: 2 });
});

test('a login ends when its device has long left the list and done nothing since', () => {
  for (const device of ['listed', 'active', 'gone']) {
    store.putToken(device, ANN);
    store.bindTokenDevice(device, device);
  }
  store.putToken('vpn', ANN);
  store.putDevice(ANN, 'listed', {});
  now += 181 * 86_400_000;
  store.ackDevice(ANN, 'active', 1);
  const left = () => ['listed', 'active', 'gone', 'vpn'].filter((token) => store.getToken(token));
  assert.deepEqual([...store.pruneLogins()], [1]);
  assert.deepEqual(left(), ['listed', 'active', 'vpn']);
});

test('an eleventh device takes the place of the one longest out of use', () => {
  for (let i = 0; i < 10; i++) store.putDevice(ANN, `d${i}`, {});
  store.putToken('second', ANN);
  store.bindTokenDevice('second', 'd1');
  store.putDevice(ANN, 'd0', {});
  store.putDevice(ANN, 'new', {});
  const ids = store.deviceIdsOf(ANN);
  assert.equal(ids.length, 10);
  assert.ok(ids.includes('d0') && ids.includes('new') && !ids.includes('d1'));
  assert.ok(store.getToken('second'), 'an evicted device stays logged in');

  now = 1;
  store.putDevice(ANN, 'late', {});
  assert.ok(
    store.deviceIdsOf(ANN).includes('late'),
    'the published device stays even when its time is the oldest',
  );
});

test('the copies of a message tell which devices it reached', () => {
  for (const toDevice of [undefined, 'd1', 'd1', 'd2']) {
    store.appendHistory(ANN, { roomId: null, envelope: { to: ANN, from: 'bob:x', msgId: 'm', toDevice } });
  }
  const { accountSeq, devices } = store.msgSeqByDevice(ANN, 'm');
  assert.deepEqual([accountSeq !== null, [...devices.keys()].sort()], [true, ['d1', 'd2']]);
  assert.deepEqual(store.msgSeqByDevice('bob:x', 'm'), { accountSeq: null, devices: new Map() });
});

test('what every request and delivery reads is found by an index', () => {
  const atStart = new Set(store.database.preparedTexts());
  store.putToken('t', ANN);
  store.bindTokenDevice('t', 'd1');
  store.getToken('t');
  store.getToken('unknown');
  store.getAccount(ANN);
  store.getDevices(ANN);
  store.deviceIdsOf(ANN);
  store.getTombstone(ANN);
  store.getPrivacy(ANN);
  store.isPeer(ANN, ANN);
  store.getUser(ANN);
  store.msgSeqByDevice(ANN, 'm');

  const reads = store.database.preparedTexts().filter((sql) => sql.startsWith('SELECT') && !atStart.has(sql));
  assert.ok(reads.length >= 9);
  for (const sql of reads) {
    const plan = store
      ._once(`EXPLAIN QUERY PLAN ${sql}`)
      .all()
      .map((row) => String(row.detail));
    assert.equal(
      plan.some((step) => step.startsWith('SCAN')),
      false,
      `${sql}: ${plan}`,
    );
    if (sql.includes('FROM history')) assert.match(String(plan), /idx_hist_msg/);
  }
});
