/** The power fails right after each answer: what the request has changed must be back with the next start. */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import type { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';

/** A copy of the database as it was when the last sync that has ended began: nothing newer is sure to be on the disk. */
let database = '';
/**
 * The name goes in before the ending, so `x.db-wal` is copied to `x.db.syncing-wal` and SQLite
 * finds the log beside its copy.
 */
const copyOf = (path: string, name: string) =>
  fs.copyFileSync(path, path.replace(database, `${database}.${name}`));
/**
 * Kept before the replacement below, which calls it for the real sync.
 */
const { fdatasync } = fs;
let refusals = 0;
// The copy is made before the sync starts, as writes that come in while it runs aren't covered by
// it, and is renamed to `safe` only after the sync has ended. Both copies have fixed names, so
// this holds for one sync at a time.
fs.fdatasync = ((file, done) => {
  // A refused sync copies nothing, so the `safe` pair stays as the sync before it left it.
  if (refusals > 0) {
    refusals--;
    done(new Error('no space left on device'));
    return;
  }
  for (const path of [database, `${database}-wal`]) copyOf(path, 'syncing');
  fdatasync(file, (error) => {
    for (const end of ['', '-wal']) {
      fs.renameSync(`${database}.syncing${end}`, `${database}.safe${end}`);
    }
    done(error);
  });
}) as typeof fdatasync;
// Named imports of `node:fs` don't follow an assignment to its default export until this call.
syncBuiltinESMExports();

// Loaded only now, so that the store uses the `fdatasync` from above.
const { openSqlite } = await import('@tarvesk/platform');
const { startFixture, DOMAIN, PASSWORD } = await import('./fixture.ts');
const { accountRoutes } = await import('../../src/http/accounts/index.ts');
const { accountEndRoutes } = await import('../../src/http/account-end/index.ts');
const { messageRoutes } = await import('../../src/http/messages/index.ts');
const { peopleRoutes } = await import('../../src/http/people/index.ts');
const { roomRoutes } = await import('../../src/http/rooms/index.ts');
const { walletRoutes } = await import('../../src/http/wallet/index.ts');

/**
 * The rows that have to survive. A user's last-seen time may be lost, since his next request corrects it. Notices of a deletion
 * are written after the answer, from the list of people to be told, which is stored with the deletion.
 */
const SELECTED: Record<string, string> = {
  last_seen: "SELECT ''",
  sqlite_sequence: "SELECT ''",
  queues: `SELECT kind, userId, rec FROM queues WHERE kind <> 'deletion'
    UNION SELECT kind, '', rec ->> 'msgId' FROM queues WHERE kind = 'deletion'`,
};

/**
 * Reads the running database and the copy in the same way, so that equal strings mean equal tables
 * and rows.
 */
function contentOf(db: DatabaseSync): string {
  const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name").all();
  const rows = tables.map(({ name }) => [
    name,
    db.prepare(SELECTED[String(name)] ?? `SELECT * FROM "${name}"`).all(),
  ]);
  return JSON.stringify(rows);
}

/**
 * Opens the copy as the next start would: SQLite takes in the log beside it and ignores a
 * transaction that wasn't finished.
 */
function contentAfterCut(): string {
  const db = openSqlite(`${database}.safe`);
  const content = contentOf(db);
  db.close();
  return content;
}

test('what was answered outlasts a power cut', async (t) => {
  const server = await startFixture((services) =>
    [accountRoutes, accountEndRoutes, messageRoutes, peopleRoutes, roomRoutes, walletRoutes].flatMap(
      (routes) => routes(services),
    ),
  );
  t.after(server.close);
  // The replaced `fdatasync` copies the files named here, so this comes before the first request.
  database = server.store.dbPath;
  const [{ userId: me, token }, { userId: bob }] = [server.user('ann'), server.user('bob')];
  const password = PASSWORD;
  // An hour ahead on the server's own clock, so the scheduled message isn't due before it is
  // cancelled.
  const soon = server.clock.now + 3_600_000;
  const { db } = server.store.database;
  let before = contentOf(db);

  // Sends one request and compares the copy with the running database at once; waiting first would
  // let a late sync pass unnoticed. The comparison with `before` rejects a request that changes
  // nothing, since that would prove nothing.
  async function answered(path: string, body: object): Promise<Record<string, unknown>> {
    const reply = await server.request('POST', path, { token, body });
    assert.equal(reply.status, 200, `${path}: ${JSON.stringify(reply.body)}`);
    const kept = contentAfterCut();
    assert.ok(kept === contentOf(db), `${path}: answered before it was safe`);
    assert.notEqual(kept, before, `${path} changes nothing here`);
    before = kept;
    return reply.body;
  }

  const { id: roomId } = await answered('rooms/create', { type: 'group', gk: true, name: 'Чтения' });
  const post = { roomId, msgId: 'post', epoch: 1, ct: 'c', nonce: 'n' };
  const text = { to: bob, msgId: 'text', ct: 'old' };
  // The order matters: later requests need what earlier ones made, and the old password is last
  // used in the change of it. The device is revoked at the end, because it was published with the
  // very token that all these requests carry, and revoking ends that login.
  const requests: readonly (readonly [path: string, body: object])[] = [
    ['register', { userId: `new:${DOMAIN}`, password }],
    ['login', { userId: me, password }],
    ['key-backup', { keyBackup: 'sealed', password }],
    ['seed-backup', { seedBackup: 'sealed', seedAuth: 'phrase-auth', password }],
    ['privacy', { privacy: { calls: 'nobody' } }],
    ['push/register', { deviceId: 'phone', endpoint: 'https://push.test/d' }],
    ['profile', { displayName: 'Ann' }],
    ['account/delete', { password }],
    ['account/delete-cancel', {}],
    ['change-password', { oldPassword: password, newPassword: 'password-2' }],
    ['devices/publish', { deviceId: 'phone', bundle: { k: 1 } }],
    ['devices/manifest', { ts: 1, ids: ['phone'], sig: 's' }],
    ['send', text],
    ['edit', { msgId: 'text', envelopes: [{ ...text, ct: 'new' }] }],
    ['messages/delete', { msgId: 'text', peer: bob }],
    ['conversation/retention', { peer: bob, ttl: '1w' }],
    ['conversation/delete', { peer: bob, msgIds: ['text'] }],
    ['schedule', { id: 'later', envelopes: [text], at: soon }],
    ['schedule/cancel', { id: 'later' }],
    ['self/settings', { settings: { sealed: 'x' } }],
    ['archive/put', { items: [{ chat: 'c', msgId: 'a', at: 1, ver: 1, blob: 'b' }] }],
    ['archive/forget', { chat: 'c', msgIds: ['a'] }],
    ['rooms/profile', { roomId, description: 'd' }],
    ['rooms/invite', { roomId, userId: bob }],
    ['rooms/channel/post', post],
    ['rooms/edit', { ...post, ct: 'new' }],
    ['messages/delete', { msgId: 'post', roomId }],
    ['tovels/buy', { amount: 7 }],
    ['legacy', { trustees: [{ userId: bob, role: 'heir' }, { userId: 'cid:far.test' }] }],
    ['devices/revoke', { deviceId: 'phone' }],
  ];
  // One after another, since each compares with the state that the one before it left.
  for (const [path, body] of requests) await answered(path, body);
});

test('a message that the disk refuses for a moment is told to its devices all the same, before the next one', async (t) => {
  const server = await startFixture(messageRoutes);
  t.after(server.close);
  database = server.store.dbPath;
  const [{ token }, { userId: to }] = [server.user('ann'), server.user('bob')];
  const told: unknown[] = [];
  // Notes the order in which messages are told to devices, in place of telling them.
  t.mock.method(server.live, 'notify', (_user: string, { msgId }: { msgId: string | null }) =>
    told.push(msgId),
  );
  const send = (msgId: string) => server.request('POST', 'send', { token, body: { to, msgId } });
  // Only the next sync fails; those after it reach the disk.
  refusals = 1;
  const first = send('first');
  // Waits until the first message has met the refusal, so that the second arrives while the first
  // is still unsaved.
  while (refusals > 0) await new Promise((turn) => setImmediate(turn));
  const replies = await Promise.all([first, send('second')]);
  assert.deepEqual(
    replies.map(({ status }) => status),
    [200, 200],
  );
  // The first is neither lost nor overtaken, although its sync failed at first.
  assert.deepEqual(told, ['first', 'second']);
});
