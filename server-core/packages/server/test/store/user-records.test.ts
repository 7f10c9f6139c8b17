import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { Store } from '../../src/store/index.ts';
import { total } from '../steps.ts';
import { outboxOf } from './reading.ts';

const ANN = 'ann:x';
const BOB = 'bob:x';
let now = 0;
let store: Store;

beforeEach(() => {
  store = new Store('', { now: () => now++ });
  now = 1000;
});

test('published keys and the two backups are written each on its own', () => {
  store.putKeyBackup(ANN, 'sealed');
  assert.deepEqual(store.getUser(ANN), {
    publicBundle: null,
    keyBackup: 'sealed',
    seedBackup: null,
    updatedAt: 1000,
  });
  store.putUser(ANN, { ik: 1 });
  store.putSeedBackup(ANN, { box: 2 });
  assert.equal(store.getKeyBackup(ANN), 'sealed');
  assert.deepEqual(store.getSeedBackup(ANN), { box: 2 });
  assert.equal(store.getUser(BOB), null);
});

test('a profile grows by merging; own settings are replaced', () => {
  store.setProfile(ANN, { displayName: 'Ann' });
  assert.deepEqual(store.setProfile(ANN, { bio: 'b' }), { displayName: 'Ann', bio: 'b', updatedAt: 1001 });
  assert.deepEqual(store.getProfile(ANN), { displayName: 'Ann', bio: 'b', updatedAt: 1001 });
  store.setSelfSettings(ANN, { a: 1 });
  assert.equal(store.setSelfSettings(ANN, { b: 1 }), true);
  assert.deepEqual(store.getSelfSettings(ANN), { b: 1 });
  assert.equal(store.getSelfSettings(BOB), null);
  store.setLastSeen(ANN, 77);
  assert.deepEqual([store.getLastSeen(ANN), store.getLastSeen(BOB)], [77, 0]);
});

test('a time too large to be read again spoils no list', () => {
  for (const [peer, at] of [
    [BOB, -(2 ** 60)],
    ['eve:x', 2 ** 60],
  ] as const)
    store.setPurgeMark(ANN, peer, 1, at);
  assert.deepEqual(
    Array.from(store.purgeMarks(ANN), ({ peer }) => peer),
    [BOB, 'eve:x'],
  );
});

test('a tombstone is replaced whole', () => {
  store.putTombstone(ANN, { reason: 'legacy', state: 'memorial', heir: BOB, at: 5 });
  assert.deepEqual(store.getTombstone(ANN), {
    userId: ANN,
    at: 5,
    reason: 'legacy',
    state: 'memorial',
    heir: BOB,
  });
  store.putTombstone(ANN, { reason: 'admin' });
  assert.deepEqual(store.getTombstone(ANN), { userId: ANN, at: 1000, reason: 'admin', state: 'deleted' });
  assert.equal(store.getTombstone(undefined), null);
});

test('duties come newest first and keep their own owner and time', () => {
  store.putDuty(ANN, 'o1:x', { owner: 'forged', at: 9, step: 1 });
  store.putDuty(ANN, 'o2:x', {});
  store.putDuty(ANN, 'o1:x', { owner: 'forged', at: 9, step: 2 });
  assert.deepEqual(store.listDuties(ANN), [
    { owner: 'o1:x', at: 1002, step: 2 },
    { owner: 'o2:x', at: 1001 },
  ]);
  store.delDuty(ANN, 'o1:x');
  assert.equal(store.listDuties(ANN).length, 1);
});

test('only deletions whose time has come are due', () => {
  const times: [string, number | null][] = [
    ['due:x', 500],
    ['edge:x', 600],
    ['later:x', 601],
    ['zero:x', 0],
    ['cancelled:x', null],
  ];
  for (const [userId, at] of times) {
    const deletion = at === null ? null : { requestedAt: 1, at };
    store.createAccount(userId, { salt: '', hash: '', deletion });
  }
  assert.deepEqual(store.dueDeletions(600), ['due:x', 'edge:x']);
});

test('sign-in objects are listed by their last write and age from it', () => {
  store.oauthPut('code', 'a', { v: 1 }, ANN);
  store.oauthPut('code', 'b', { v: 2 });
  store.oauthPut('code', 'a', { v: 3 }, ANN);
  store.oauthPut('req', 'a');
  assert.deepEqual(store.oauthGet('code', 'a'), { v: 3, _owner: ANN, _at: 1002 });
  assert.deepEqual(
    store.oauthList('code').map(({ id }) => id),
    ['a', 'b'],
  );
  assert.deepEqual(store.oauthList('code', ANN), [{ v: 3, id: 'a', _owner: ANN, _at: 1002 }]);
  now = 2002;
  assert.equal(store.oauthPrune('code', 1000), 1);
  assert.equal(store.oauthGet('code', 'b'), null);
  assert.deepEqual([store.oauthDel('code', 'a'), store.oauthDel('code', 'a')], [1, 0]);
});

test('the chunk list of a personal drive is cleaned, capped and keeps the last report', () => {
  const drive = 'AB'.repeat(32);
  const chunk = (n: number) => n.toString(16).padStart(64, '0');
  const valid = Array.from({ length: 50_001 }, (_, n) => chunk(n));
  assert.equal(
    store.putDrivePin(drive, ANN, ['F'.repeat(64), 'a'.repeat(63), null, chunk(0), ...valid]),
    50_000,
  );

  store.reportDrivePin(drive, { have: 3, nodeSeen: 'n1' });
  store.putDrivePin(drive.toLowerCase(), ANN, [chunk(2), chunk(1)]);
  assert.deepEqual(store.getDrivePin(drive), {
    driveId: drive.toLowerCase(),
    userId: ANN,
    chunks: [chunk(2), chunk(1)],
    at: 1002,
    have: 3,
    total: 2,
    reportAt: 1001,
    nodeSeen: 'n1',
  });
  store.reportDrivePin(drive, { have: 'many' });
  assert.equal(store.getDrivePin(drive)?.have, 0);
  store.putDrivePin('cd'.repeat(32), ANN, []);
  store.clearDrivePinFor(ANN, 'CD'.repeat(32));
  assert.equal(store.getDrivePin(drive), null);
  assert.equal(store.getDrivePin('cd'.repeat(32))?.userId, ANN);
});

test('an older backup pointer never replaces a newer one', () => {
  assert.equal(store.putDriveMirror(ANN, undefined, { v: 1 }, 't1', 50), true);
  assert.equal(store.putDriveMirror(ANN, 'fav', { v: 0 }, 't0', 49), false);
  assert.equal(store.putDriveMirror(ANN, 'fav', { v: 0 }, 't0'), false);
  assert.deepEqual(store.getDriveMirror(ANN), { pointer: { v: 1 }, token: 't1', at: 50 });
  assert.equal(store.putDriveMirror(ANN, 'fav', { v: 2 }, null, 50), true);
  assert.equal(store.putDriveMirror(ANN, 'ahead', { v: 1 }, null, Date.now() + 1e9), true);
  // The time was noted while the homeserver's clock was ahead.
  store.database.once("UPDATE drive_mirror SET at = at + 1e9 WHERE slot = 'ahead'").run();
  assert.equal(store.putDriveMirror(ANN, 'ahead', { v: 2 }, null, Date.now() - 1000), true);
  assert.deepEqual(store.getDriveMirror(ANN, 'fav'), { pointer: { v: 2 }, token: '', at: 50 });

  assert.equal(store.putDriveManifest(ANN, 'p'), false);
  store.createAccount(ANN, { salt: '', hash: '' });
  store.putDriveManifest(ANN, 'history');
  store.putDriveManifest(ANN, 'favourites', 'fav');
  assert.deepEqual(
    [store.getDriveManifest(ANN, 'hist'), store.getDriveManifest(ANN, 'fav')],
    ['history', 'favourites'],
  );
});

const count = (table: string) => store._once(`SELECT count(*) AS n FROM ${table}`).get()?.n;

function fillAccount(): void {
  store.createAccount(ANN, { salt: '', hash: '' });
  store.putToken('t', ANN);
  store.addPeer(ANN, BOB);
  store.addPeer(BOB, ANN);
  store.addPeer(BOB, 'eve:x');
  store.putTombstone(ANN);
  store.oauthPut('grant', 'g', {}, ANN);
  const item = { domain: 'y', path: '/p', at: 1, attempts: 1 };
  store.enqueueOutbox({ ...item, id: 'o1', body: { from: ANN } });
  store.enqueueOutbox({ ...item, id: 'o2', body: { from: BOB } });
  for (const userId of [ANN, BOB])
    for (const kind of ['devman', 'presc'] as const) store._meta(`${kind}:${userId}`, '1');
}

test('an erased account leaves its tombstone and nothing that names it as a contact', () => {
  fillAccount();
  assert.deepEqual(store.peersOf(ANN), [BOB]);
  for (let n = 0; n < 450; n++) store.appendHistory(ANN, { envelope: { to: ANN, from: BOB } });
  store.endAccount(ANN);
  assert.deepEqual([count('accounts'), count('wallets'), count('tokens'), count('history')], [0, 0, 0, 450]);
  assert.deepEqual(store.halfErased(), [ANN]);
  store.eraseRest(ANN).next();
  assert.equal(total(store.eraseRest(ANN)), 450 - 50 + 2, 'goes on after an interruption');
  assert.deepEqual(store.halfErased(), []);
  assert.deepEqual([store.isPeer(BOB, ANN), store.isPeer(BOB, 'eve:x')], [false, true]);
  assert.ok(store.getTombstone(ANN) && store.oauthGet('grant', 'g'));
  assert.deepEqual(
    outboxOf(store).map(({ id }) => id),
    ['o2'],
  );
  assert.deepEqual(
    [ANN, BOB].map((userId) => [store._meta(`devman:${userId}`), store._meta(`presc:${userId}`)]),
    [
      [null, null],
      ['1', '1'],
    ],
  );
});

test('an erasure that fails midway erases nothing and says so', () => {
  fillAccount();
  store._once("CREATE TRIGGER stuck BEFORE DELETE ON tokens BEGIN SELECT raise(ABORT, 'stuck'); END").run();
  assert.throws(() => store.endAccount(ANN), /stuck/);
  assert.deepEqual([store.hasAccount(ANN), count('tokens'), store.halfErased()], [true, 1, []]);
});

test('a deleted room takes the keys of its sections along, and no neighbour', () => {
  const rooms = ['r_1', 'r_1/s', 'R_1/s', 'rx1/s', 'r_10', 'r_1-b/s'];
  for (const room of rooms) {
    store
      ._p("INSERT INTO channel_keys (roomId, userId, epoch, wrapped) VALUES (?, ?, '1', 'w')")
      .run(room, ANN);
  }
  store._p("INSERT INTO rooms VALUES ('r_1', '{}', 1)").run();
  store._p("INSERT INTO room_members (userId, roomId) VALUES (?, 'r_1')").run(ANN);
  store._p("INSERT INTO post_edits (seq, roomId) VALUES (1, 'r_1')").run();
  store.deleteRoom('r_1');
  assert.deepEqual([count('rooms'), count('room_members'), count('post_edits')], [0, 0, 0]);
  const left = store
    ._p('SELECT roomId FROM channel_keys')
    .all()
    .map((row) => row.roomId);
  assert.deepEqual(left.sort(), ['R_1/s', 'r_1-b/s', 'r_10', 'rx1/s']);
});

test('of a large room that is deleted, the rest of its comments goes in steps, also after a crash', () => {
  const room = '!1:x';
  const add = store._p("INSERT INTO comments (roomId, thread, msgId) VALUES (?, 'post', ?)");
  for (let n = 0; n < 600; n++) add.run(room, `${n}`);
  store.deleteRoom(room);
  assert.deepEqual(store.halfErased(), [room]);
  assert.equal(total(store.eraseRest(room)), 600);
  assert.deepEqual([count('comments'), store.halfErased()], [0, []]);
});

test('a long list of blocked people is read once, and anew when it has changed', async () => {
  store.putPrivacy(ANN, { blocked: [BOB] });
  await Promise.resolve();
  const read = store.getPrivacy(ANN);
  assert.deepEqual(read, { blocked: [BOB] });
  assert.equal(store.getPrivacy(ANN), read);
  store.putPrivacy(ANN, { blocked: [] });
  assert.deepEqual(store.getPrivacy(ANN), { blocked: [] });
});
