/*
 * Exercises the people routes over HTTP against one server that its tests share: key bundles,
 * account states, devices, signed device lists and profiles. Requests go through `get` and `post`,
 * which carry ann's token unless another is passed. Answers of other homeservers come from
 * `peers`, and what would go to live connections lands in `pushed`; a hook empties both before
 * each test. The store is not emptied, so users and tombstones last from one test to the next, and
 * the tests that change devices or profiles make users of their own.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, test } from 'node:test';
import { tokHash } from '../../src/accounts/index.ts';
import type { PeerAnswer } from '../../src/federation/index.ts';
import { peopleRoutes } from '../../src/http/people/index.ts';
import { DOMAIN, startFixture } from './fixture.ts';

const DAY = 86_400_000;
const FEDERATION = '/_tarvesk/federation/v1';

/**
 * Read through a closure at the moment of the call, so a test can change it between two requests.
 */
let oldestQueued = 0;
/**
 * Arguments of the calls to both replaced `live` methods, in one list and in order: comparing the
 * whole list also shows that nothing else was pushed.
 */
const pushed: unknown[][] = [];
/** What other homeservers answer, by domain and route; those without an entry are down. */
const peers = new Map<string, PeerAnswer>();

const server = await startFixture(peopleRoutes, {
  // A question to old.test for `/_tarvesk/federation/v1/bundle?userId=bob:old.test` is looked up
  // as `old.test bundle`: the prefix, its slash and the query are cut off, so a test can't give
  // two users of one domain different answers on a route.
  peer: (domain, path) => peers.get(`${domain} ${path.slice(FEDERATION.length + 1).split('?')[0]}`) ?? null,
  replace: {
    federation: { fedOldestQueued: () => oldestQueued },
    live: {
      warn: (...args) => pushed.push(args),
      closeDeadLogins: (...args) => pushed.push(args),
    },
  },
});
const ann = server.user('ann');
// The tombstones are written once, for names that never were users here. Their times, 5 and 6,
// come back below as `deletedAt`; without a `state` the account counts as deleted, with `memorial`
// as kept in memory.
server.store.putTombstone(`gone:${DOMAIN}`, { at: 5 });
server.store.putTombstone(`late:${DOMAIN}`, { at: 6, state: 'memorial', diedOn: '2025-01-02' });
after(() => server.close());
beforeEach(() => {
  peers.clear();
  // Emptied in place, because the fixture's replacements hold on to this very array.
  pushed.length = 0;
  oldestQueued = 0;
});

const get = (path: string, token = ann.token) => server.request('GET', path, { token });
const post = (path: string, body: object, token = ann.token) => server.request('POST', path, { token, body });

test('a key bundle comes from here or from the home server of its user', async () => {
  server.store.putUser(ann.userId, { ik: 1 });
  const keyless = server.user('keyless').userId;
  peers.set('old.test bundle', { status: 404, data: { error: 'x' } });
  peers.set('new.test bundle', { status: 410, data: { code: 'user-deleted', deletedAt: 3 } });
  peers.set('odd.test bundle', { status: 200, data: undefined });
  // An answer of another server keeps its own words and gains a code if it has none: old.test's
  // `x` becomes `no-such-user`. A 200 without data, and an id without a domain, count as a server
  // that can't be reached.
  for (const [userId, status, expected] of [
    [ann.userId, 200, { ik: 1 }],
    [keyless, 404, { error: 'Пользователь не найден', code: 'no-keys' }],
    [`gone:${DOMAIN}`, 410, { error: 'Пользователь удалил аккаунт', code: 'user-deleted', deletedAt: 5 }],
    [`nobody:${DOMAIN}`, 404, { error: 'Такого пользователя нет', code: 'no-such-user' }],
    ['bob:old.test', 404, { error: 'x', code: 'no-such-user' }],
    ['bob:new.test', 410, { code: 'user-deleted', deletedAt: 3 }],
    ['bob:odd.test', 502, { error: 'Сервер получателя недоступен', code: 'server-unreachable' }],
    ['bob', 502, { error: 'Сервер получателя недоступен', code: 'server-unreachable' }],
  ] as const) {
    assert.deepEqual(await get(`bundle?userId=${userId}`, ''), { status, body: expected }, userId);
  }
  // Asked by another server, this one speaks for its own users only: bob gets `no-keys`, although
  // the entry for old.test is still there and would have led to `no-such-user`.
  assert.deepEqual((await get(`${FEDERATION}/bundle?userId=${ann.userId}`)).body, { ik: 1 });
  assert.equal((await get(`${FEDERATION}/bundle?userId=bob:old.test`)).body.code, 'no-keys');
});

test('one question tells the state of users everywhere', async () => {
  peers.set('up.test peer-states', {
    status: 200,
    data: {
      states: {
        'a:up.test': { state: 'ok', extra: 1 },
        'b:up.test': { state: 'user-deleted', deletedAt: 9 },
      },
    },
  });
  // An answering server that doesn't know the route says nothing of its users, so `c:old.test` is
  // left out below, like `missing:up.test` and the malformed ids. Only a server that doesn't
  // answer makes its user `unreachable`.
  peers.set('old.test peer-states', { status: 404, data: {} });
  const userIds = [
    ann.userId,
    `late:${DOMAIN}`,
    7,
    'no-colon',
    'a:up.test',
    'b:up.test',
    'missing:up.test',
    'c:old.test',
    'd:down.test',
  ];
  assert.deepEqual((await post('peer-states', { userIds })).body.states, {
    [ann.userId]: { state: 'ok' },
    [`late:${DOMAIN}`]: { state: 'user-memorial', deletedAt: 6, diedOn: '2025-01-02' },
    'a:up.test': { state: 'ok' },
    'b:up.test': { state: 'user-deleted', deletedAt: 9 },
    'd:down.test': { state: 'unreachable' },
  });
  const keys = { ik: 1, oneTimePreKeys: [] };
  // The stored one-time key `k` must not appear in the answer: a bundle asked for together with
  // the state has an empty list in its place.
  server.store.putUser(ann.userId, { ik: 1, oneTimePreKeys: ['k'] });
  const bundle = { state: 'ok', bundle: keys };
  peers.set('up.test peer-states', { status: 200, data: { states: { 'a:up.test': bundle } } });
  // The first five ids include the malformed `7` and `no-colon`, so three states come back.
  assert.deepEqual((await post('peer-states', { userIds: userIds.slice(0, 5), keys: true })).body.states, {
    [ann.userId]: bundle,
    [`late:${DOMAIN}`]: { state: 'user-memorial', deletedAt: 6, diedOn: '2025-01-02' },
    'a:up.test': bundle,
  });
  // Of 31 ids the first 30 are answered, in the order asked. Their servers are all down, yet each
  // still has an entry.
  const many = Array.from({ length: 31 }, (_, n) => `u:${n}.test`);
  assert.deepEqual(
    Object.keys((await post('peer-states', { userIds: many })).body.states),
    many.slice(0, 30),
  );
  assert.deepEqual((await post('peer-states', {})).body, { states: {} });
  // A server's question is not handed on to further servers: even `d:down.test` is missing here,
  // where a client was told `unreachable`.
  assert.deepEqual((await post(`${FEDERATION}/peer-states`, { userIds }, '')).body.states, {
    [ann.userId]: { state: 'ok' },
    [`late:${DOMAIN}`]: { state: 'user-memorial', deletedAt: 6, diedOn: '2025-01-02' },
  });
});

test('the state of one user is found out from older servers too', async () => {
  // `peer-state` is asked first, and a 404 leads on to the older `bundle` route. There both a
  // bundle and the code `no-keys` prove that the account exists, while a 404 without that code
  // means no such user. Only when nothing answers does the age of the queue show, as `since`.
  for (const [userId, answers, expected] of [
    [`gone:${DOMAIN}`, {}, { state: 'user-deleted', code: 'user-deleted', deletedAt: 5 }],
    ['a:x.test', { 'peer-state': { status: 200, data: { state: 'ok', code: 'x' } } }, { state: 'ok' }],
    [
      'a:x.test',
      { 'peer-state': { status: 404, data: {} }, bundle: { status: 200, data: {} } },
      { state: 'ok' },
    ],
    [
      'a:x.test',
      { 'peer-state': { status: 404, data: {} }, bundle: { status: 404, data: { error: 'x' } } },
      { state: 'no-such-user' },
    ],
    [
      'a:x.test',
      { 'peer-state': { status: 404, data: {} }, bundle: { status: 404, data: { code: 'no-keys' } } },
      { state: 'ok' },
    ],
    ['a:x.test', {}, { state: 'unreachable', stale: true, since: server.now() - 2 * DAY }],
  ] as const) {
    peers.clear();
    oldestQueued = server.now() - 2 * DAY;
    // The answers are filed under x.test for each row; the row of the tombstone needs none, since
    // it is settled here.
    for (const [route, answer] of Object.entries(answers)) peers.set(`x.test ${route}`, answer);
    assert.deepEqual((await get(`peer-state?userId=${userId}`)).body, expected);
  }
  assert.equal((await get('peer-state?userId=x.test')).status, 400);
  // Through federation a foreign id is refused instead of being looked up elsewhere.
  assert.equal((await get(`${FEDERATION}/peer-state?userId=a:x.test`)).status, 400);
  assert.deepEqual((await get(`${FEDERATION}/peer-state?userId=${ann.userId}`)).body, { state: 'ok' });
});

test('a device is announced once, and ends with its logins, sockets and wake-ups when revoked', async () => {
  const { userId, token } = server.user('owner');
  // The same name gives a second login of the same account. The phone publishes with its own
  // token, so that revoking the device from the other login can be seen to end the phone's.
  const phone = server.user('owner').token;
  const published = await post(
    'devices/publish',
    { deviceId: 'phone', bundle: { k: 1 }, name: 'Phone', info: { os: 'x'.repeat(90), other: 1 } },
    phone,
  );
  assert.deepEqual(published.body, { ok: true, isNew: true, manifest: false, deviceIds: ['phone'] });
  // Of the info sent, `os` is cut from 90 to 80 characters and the unknown field `other` is
  // dropped.
  const info = { os: 'x'.repeat(80) };
  const event = {
    type: 'account',
    event: 'device-added',
    deviceId: 'phone',
    name: 'Phone',
    at: server.now(),
    info,
    qid: server.store.lastQueued(),
  };
  assert.deepEqual(pushed, [[userId, event, tokHash(phone)]]);

  await post('devices/manifest', { ts: 1, ids: ['phone'], sig: 's' }, phone);
  // The bundle is replaced, but a known device isn't announced again, so `pushed` keeps its single
  // entry. The name and info, which are not sent this time, must stay as they were.
  const again = await post('devices/publish', { deviceId: 'phone', bundle: { k: 2 } }, phone);
  const manifest = { ts: 1, ids: ['phone'], sig: 's' };
  assert.deepEqual(again.body, {
    ok: true,
    isNew: false,
    manifest: true,
    manifestIds: ['phone'],
    deviceIds: ['phone'],
  });
  assert.equal(pushed.length, 1);

  const at = server.now();
  const device = {
    deviceId: 'phone',
    bundle: { k: 2 },
    name: 'Phone',
    addedAt: at,
    updatedAt: at,
    revoked: false,
  };
  const path = `devices?userId=${userId}`;
  assert.deepEqual((await get(path, token)).body, { devices: [{ ...device, info }], manifest });
  // Others, whether users or servers, see the id and the bundle; name, times and info are for the
  // owner.
  const shown = { devices: [{ deviceId: 'phone', bundle: { k: 2 } }], manifest };
  for (const asked of [path, `${FEDERATION}/${path}`]) assert.deepEqual((await get(asked)).body, shown);

  pushed.length = 0;
  server.pushWake.registerPush(userId, 'phone', 'https://push.test/1');
  assert.deepEqual((await post('devices/revoke', { deviceId: 'phone' }, token)).body, { ok: true });
  const revoked = { type: 'account', event: 'session-revoked', deviceId: 'phone', at };
  assert.deepEqual(pushed, [[userId, revoked, 'phone']]);
  assert.equal(server.store._meta(`wake:${userId}`), '[]');
  assert.equal((await post('devices/publish', { deviceId: 'phone', bundle: {} }, phone)).status, 401);
  assert.deepEqual((await post('devices/revoke', { deviceId: 'phone' }, token)).body, { ok: false });
});

test('devices of a user elsewhere are passed on; silence is an empty list without a signed one', async () => {
  // The answer is passed on unchanged. The missing `manifest` of a silent server differs from the
  // `null` here, by which a server says that there is no signed list.
  peers.set('up.test devices', { status: 200, data: { devices: [1], manifest: null } });
  assert.deepEqual((await get('devices?userId=a:up.test')).body, { devices: [1], manifest: null });
  assert.deepEqual((await get('devices?userId=a:down.test')).body, { devices: [] });
});

test('a signed device list gives way only to a newer one, unless its clock was wrong', async () => {
  const { userId, token } = server.user('signer');
  const now = server.now();
  // One more than the 64 that are kept, and numbers, which are stored as strings.
  const ids = Array.from({ length: 65 }, (_, n) => n);
  // The order of the rows matters, since an accepted list raises the time that the next has to
  // reach. Equal times pass; five minutes ahead is the furthest allowed, and after it even `now +
  // 1` is too old.
  for (const [fields, expected] of [
    [{ ts: '1' }, 400],
    [{ ids: ['x'.repeat(129)] }, 400],
    [{ sig: 's'.repeat(8193) }, 400],
    [{ ts: now }, 200],
    [{ ts: now }, 200],
    [{ ts: now - 1 }, 409],
    [{ ts: now + 300_000 }, 200],
    [{ ts: now + 1 }, 409],
    [{ ts: now + 300_001 }, 400],
  ] as const) {
    const { status } = await post('devices/manifest', { ts: 1, ids, sig: 's', ...fields }, token);
    assert.equal(status, expected, JSON.stringify(fields).slice(0, 50));
  }
  // Written past the route, which would refuse this time. A stored list from too far ahead must
  // not lock out its user, so the smaller `now + 2` replaces it.
  server.store._meta(`devman:${userId}`, JSON.stringify({ ts: now + 300_001, ids: [], sig: 's' }));
  assert.equal((await post('devices/manifest', { ts: now + 2, ids, sig: 's' }, token)).status, 200);
  assert.deepEqual(server.delivery.devManifestOf(userId), {
    ts: now + 2,
    ids: ids.slice(0, 64).map(String),
    sig: 's',
  });
});

test('a profile shows what its user allows, and little of those who are gone', async () => {
  const { userId, token } = server.user('prof');
  const nothing = { bio: '', birthday: '', personalChannel: '', avatar: null };
  const profileOf = async (id: string) => (await get(`profile?userId=${id}`, '')).body;
  assert.deepEqual(await profileOf(userId), { userId, displayName: 'prof', ...nothing });

  // The unknown `isAdmin` is dropped and the null `bio` becomes empty. The phone number is stored
  // but hidden, and the next request brings it out by `showPhone` alone.
  const sent = { displayName: 'P', bio: null, phone: '+1', isAdmin: true };
  assert.deepEqual((await post('profile', sent, token)).body, { userId, ...nothing, displayName: 'P' });
  assert.equal((await post('profile', { showPhone: true }, token)).body.phone, '+1');
  assert.equal((await post('profile', { avatar: { data: 'x'.repeat(700_001) } }, token)).status, 413);

  server.store.putTombstone(userId, { state: 'memorial', diedOn: '2025-01-02' });
  const memorial = { userId, memorial: true, diedOn: '2025-01-02', ...nothing, displayName: 'P' };
  assert.deepEqual(await profileOf(userId), memorial);
  // A deleted account loses its name as well, while a memorial keeps the `P`.
  const gone = { userId: `gone:${DOMAIN}`, deleted: true, deletedAt: 5, ...nothing, displayName: '' };
  assert.deepEqual(await profileOf(`gone:${DOMAIN}`), gone);

  peers.set('up.test profile', { status: 200, data: { displayName: 'R' } });
  assert.deepEqual(await profileOf('r:up.test'), { displayName: 'R' });
  assert.equal((await get('profile?userId=r:down.test')).status, 500);
});

test('what an account stores has a bound by its purpose', async () => {
  const { userId, token } = server.user('heavy');
  const heavy = 'x'.repeat(65 * 1024);
  // The same 65 KiB are too much for a `bio` and fine as avatar data, but 80,000 characters of
  // `mimes` beside that data are refused. The link's name grows from 80 letters to 480 characters
  // once encoded and must still fit.
  for (const [path, body, status] of [
    ['profile', { bio: heavy }, 413],
    ['profile', { avatar: { data: heavy, mimes: Array(200).fill('m'.repeat(400)) } }, 413],
    ['profile', { avatar: { data: heavy, mime: 'image/png' }, bio: 'short' }, 200],
    // A room's link with a long name.
    [
      'profile',
      { personalChannel: `https://x.test/?join=!0123456789&n=${encodeURIComponent('ж'.repeat(80))}` },
      200,
    ],
    ['devices/publish', { deviceId: 'd', bundle: { ik: heavy } }, 413],
    ['devices/publish', { deviceId: 'd'.repeat(129), bundle: { ik: 1 } }, 400],
    ['devices/publish', { deviceId: 'd', bundle: { ik: 1 } }, 200],
  ] as const) {
    const reply = await server.request('POST', path, { token, body });
    assert.equal(reply.status, status, `${path} ${Object.keys(body)}`);
  }
  // The later post of a channel link alone has left the `bio` in place.
  assert.equal(server.store.getProfile(userId)?.bio, 'short');
});
