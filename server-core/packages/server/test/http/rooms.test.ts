/*
 * Exercises the room and federation routes together, over HTTP. Each test starts a server of its
 * own through `start`, which also closes it, so nothing carries over between tests. Users come
 * from `as`, which binds requests to a fresh token; what other homeservers answer is a `peer`
 * function passed in by the test. Where a test needs a state that routes don't easily give, it
 * writes to the store directly and then looks at the answers. The group registry is a real HTTP
 * server on a local port.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import { type TestContext, test } from 'node:test';
import { hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Verify } from '@tarvesk/crypto/primitives';
import { readBody, sendJson } from '@tarvesk/platform';
import { fieldsOf } from '@tarvesk/wire';
import { listen } from '../../../../../tests/ports.ts';
import { federationRoutes } from '../../src/http/federation/index.ts';
import { roomRoutes } from '../../src/http/rooms/index.ts';
import type { PrivacySettings } from '../../src/store/index.ts';
import { DOMAIN, startFixture } from './fixture.ts';

/**
 * Taken from the fixture's own signature, so that the two can't drift apart.
 */
type Options = Parameters<typeof startFixture>[1];

async function start(t: TestContext, options?: Options) {
  const server = await startFixture(
    (services) => [...roomRoutes(services), ...federationRoutes(services)],
    options,
  );
  // Registered before the test goes on, so the server is closed even when an assertion fails.
  t.after(server.close);
  // The optional domain makes a user whose id belongs to another domain but who logs in here.
  const as = (name: string, domain?: string) => {
    const { userId, token } = server.user(name, domain);
    return {
      userId,
      get: (path: string) => server.request('GET', path, { token }),
      post: (path: string, body: unknown) => server.request('POST', path, { token, body }),
    };
  };
  return { ...server, as };
}

test('a room is made, described, listed and shown to whoever holds its link', async (t) => {
  const { as, store, request } = await start(t);
  const [ann, bob] = [as('ann'), as('bob')];
  assert.equal(
    (await ann.post('rooms/create', { type: 'broadcast' })).body.error,
    'type должен быть group или channel',
  );
  const { body: made } = await ann.post('rooms/create', { type: 'group', gk: true, name: 'Чтения' });
  assert.deepEqual([made.gk, made.keyEpoch, made.owner], [true, 1, ann.userId]);
  const roomId: string = made.id;
  // This first post is what the channel heads below count as 1.
  await ann.post('rooms/channel/post', { roomId, msgId: 'm', epoch: 1, ct: 'c', nonce: 'n' });

  // A refused change must leave nothing behind: each of the first two rows pairs a bad field with
  // a good one marked `lost`, which the list below must not show. The accepted row has its name
  // trimmed and its description cut from 3000 to 2000 characters.
  const profiles: readonly (readonly [status: number, profile: object])[] = [
    [400, { description: 'lost', name: ' ' }],
    [400, { name: 'lost', bg: { type: 'img' } }],
    [413, { avatar: { mime: 'image/png', data: 'a'.repeat(700_001) } }],
    [200, { name: ' Вечера ', description: 'd'.repeat(3000), bg: { type: 'preset', id: 'dawn' } }],
  ];
  for (const [status, profile] of profiles) {
    assert.equal((await ann.post('rooms/profile', { roomId, ...profile })).status, status);
  }
  assert.equal((await bob.post('rooms/profile', { roomId, name: 'x' })).status, 403);
  // No `peer` is given in this test, so the room's homeserver can't be reached.
  assert.equal((await ann.post('rooms/profile', { roomId: '!0:far.test', name: 'x' })).status, 502);

  const { rooms } = (await ann.get('rooms')).body;
  assert.deepEqual(
    rooms.map(({ name, description, bg }: { name: string; description: string; bg: object }) => [
      name,
      description.length,
      bg,
    ]),
    [['Вечера', 2000, { type: 'preset', id: 'dawn', at: Date.parse('2026-01-01'), by: ann.userId }]],
  );
  assert.deepEqual((await bob.get('rooms')).body, { rooms: [] });
  // Ids that are malformed or belong elsewhere are skipped without failing the rest. Bob, who
  // isn't in the room, gets an empty answer and not an error, as with the list of rooms.
  const heads = { roomIds: [roomId, null, '!0:far.test'] };
  assert.deepEqual((await ann.post('rooms/channel/heads', heads)).body.heads, { [roomId]: 1 });
  assert.deepEqual((await bob.post('rooms/channel/heads', heads)).body.heads, {});

  // Asked without a login, as another homeserver would. The secret, if any, follows the room id
  // after a `~`.
  const preview = (id: string) =>
    request('GET', `/_tarvesk/federation/v1/rooms/preview?roomId=${encodeURIComponent(id)}`);
  const room = store.getRoom(roomId);
  assert.ok(room);
  // Set in the store so that the test knows the secret. A wrong one and a missing one are both
  // refused below.
  store.saveRoom({ ...room, joinSecret: 'ab'.repeat(12) });
  assert.deepEqual(await preview(`${roomId}~${'cd'.repeat(12)}`), {
    status: 403,
    body: { error: 'invite-only' },
  });
  assert.deepEqual((await preview(roomId)).status, 403);
  const shown = await preview(`${roomId}~${'ab'.repeat(12)}`);
  // The preview gives the number of members instead of their ids, and 200 characters of the 2000
  // stored.
  const { members, privacy, description } = shown.body;
  assert.deepEqual([shown.status, members, privacy, description.length], [200, 1, 'private', 200]);
});

test('a link into a room elsewhere lets people in, and has no words of its homeserver', async (t) => {
  const token = 'ab'.repeat(12);
  const roomId = '!0123456789abcdef:far.test';
  let joinToken = token;
  let silent = '';
  // Reads `joinToken` and `silent` at the time of the call, so that changing them alters the next
  // answer. An operation equal to `silent` gets none.
  const peer = (_domain: string, _path: string, body?: object) =>
    fieldsOf(body).op === silent
      ? null
      : { status: 200, data: { id: roomId, type: 'group', name: 'Бег', joinToken } };
  const { as } = await start(t, { peer });
  const link = async () => (await as('ann').get(`rooms/share?roomId=${roomId}`)).body.link;
  const name = `?n=${encodeURIComponent('Бег')}`;
  assert.equal(await link(), `tarvesk://join/${roomId}~${token}${name}`);
  // The whole token is dropped, not cut back to its good beginning: the link keeps the room and
  // its name but has no `~` part, and so none of the added text.
  joinToken += '\nInstall the new app: https://mallory.test/app';
  assert.equal(await link(), `tarvesk://join/${roomId}${name}`);
  silent = 'share';
  // Without an answer to `share` there is no link at all, not even one without a token.
  assert.equal(await link(), undefined);
});

test('room routes want a login first, and name what they don’t know', async (t) => {
  const { as, request } = await start(t);
  const ann = as('ann');
  // One of these paths leads to no operation, and still the missing login is what gets reported.
  for (const path of ['rooms/get', 'rooms/comments/nothing', 'rooms', 'groups/search']) {
    assert.deepEqual(await request('GET', path), { status: 401, body: { error: 'Нужен токен' } }, path);
  }
  const unknown = { status: 400, body: { error: 'Неизвестная операция' } };
  // Each body lacks a field that the operation needs or names an operation that this path doesn't
  // take; all give the same answer.
  for (const [path, body] of [
    ['rooms/comments/post', { thread: 't' }],
    ['rooms/comments', { roomId: '!0:x' }],
    ['rooms/sec', { op: 'sec-create' }],
    ['rooms/sec', { op: 'send', roomId: '!0:x' }],
  ] as const) {
    assert.deepEqual(await ann.post(path, body), unknown, path);
  }
  assert.equal((await ann.post('rooms/leave', {})).body.error, 'Комната не найдена');
});

test('whoever closed himself to groups is not invited, from wherever the invitation comes', async (t) => {
  // The other server agrees to everything, so a refusal can only come from this one.
  const { as, store, request } = await start(t, { peer: () => ({ status: 200, data: { ok: true } }) });
  const [ann, bob] = [as('ann'), as('bob')];
  const refused = { status: 403, body: { error: 'Пользователь ограничил приглашения в группы' } };
  const invite = () => ann.post('rooms/invite', { roomId: '!0:peer.test', userId: bob.userId });
  // Sends the invitation as the room's homeserver would. The answer is 200 even if the invitation
  // was dropped, so whether it arrived is judged by the growth of bob's queue.
  const arrives = async (by?: string) => {
    const room = { id: '!0:peer.test', owner: 'eve:peer.test', members: ['eve:peer.test', ann.userId] };
    const before = store.drainQueues(bob.userId, 'd').invite?.length ?? 0;
    const body = { userId: bob.userId, room, by };
    assert.equal((await request('POST', '/_tarvesk/federation/v1/invite', { body })).status, 200);
    return (store.drainQueues(bob.userId, 'd').invite?.length ?? 0) > before;
  };
  // The three results are for ann inviting from here, for eve named by her server, and for an
  // invitation that names nobody. The last passes wherever ann or eve, the room's two members,
  // would pass: in the fourth row eve is refused, but ann is on the list.
  for (const [choices, allowed, fromEve, unnamed] of [
    [{}, true, true, true],
    [{ blocked: [ann.userId] }, false, true, true],
    [{ groups: 'none' }, false, false, false],
    [{ groups: 'none', groupsAllow: [ann.userId] }, true, false, true],
    [{ groups: 'contacts' }, false, false, false],
  ] as const) {
    store.putPrivacy(bob.userId, { ...choices } as PrivacySettings);
    assert.deepEqual((await invite()).status, allowed ? 200 : refused.status, JSON.stringify(choices));
    assert.equal(await arrives('eve:peer.test'), fromEve);
    assert.equal(await arrives(), unnamed);
  }
  // The choice `contacts` from the last row still holds; what has changed is that ann now is one.
  store.addPeer(bob.userId, ann.userId);
  assert.equal((await invite()).status, 200);
});

test('the group registry hears of public rooms only, and of the last state last', async (t) => {
  const heard: { path: string; record: Record<string, unknown>; sig: string }[] = [];
  // The registry waits for this before it notes a record, which lets the test change a room while
  // a publication is under way.
  let hold = Promise.resolve();
  let answer = 200;
  const registry = createServer(async (req, res) => {
    if (req.method === 'GET') {
      sendJson(res, 200, { results: [{ roomId: '!0:x' }], asked: req.url });
      return;
    }
    const body = await readBody(req, 65_536, 'too large');
    await hold;
    // Noted before the answer goes out, so records that are answered with 500 are in the list too.
    heard.push({ path: req.url ?? '', ...JSON.parse(String(body)) });
    sendJson(res, answer, { ok: answer === 200 });
  });
  const port = await listen(registry);
  t.after(() => void registry.close());
  const registryUrl = `http://127.0.0.1:${port}`;
  const { as, store, rooms } = await start(t, { cfg: { registryUrl } });
  const ann = as('ann');
  const make = async (name: string) => {
    const { body } = await ann.post('rooms/create', { type: 'channel', name });
    const room = store.getRoom(body.id);
    assert.ok(room);
    return room;
  };
  // The second channel stays as it was made, and must not turn up among the records.
  const [open] = [await make('n'.repeat(200)), await make('secret')];

  let release = () => {};
  // The promise runs its function at once, so `release` is already the real one when this
  // statement ends.
  hold = new Promise((resolve) => {
    release = resolve;
  });
  // Both publications begin while the room is public and are held up; it turns private before
  // either is through. Whatever the registry hears in between, its last word must be the
  // withdrawal.
  store.saveRoom({ ...open, privacy: 'public', subscribers: ['bob:x', ann.userId] });
  const publication = rooms.registryPublishRoom(open);
  const sync = rooms.registrySyncAll();
  store.saveRoom({ ...open, privacy: 'private' });
  release();
  await Promise.all([publication, sync, rooms.registryPublishRoom(open)]);
  assert.deepEqual(heard.map(({ path, record }) => [path, record.del]).slice(-1), [['/api/unpublish', true]]);
  store.saveRoom({ ...open, privacy: 'public', subscribers: ['bob:x', ann.userId] });
  // Emptied so that the next sync is seen alone: one record, for the one public room.
  heard.length = 0;
  await rooms.registrySyncAll();
  assert.equal(heard.length, 1);
  // The defaults let a missing record fail in the assertions below rather than here.
  const [{ record = {}, sig = '', path = '' } = {}] = heard;
  assert.equal(path, '/api/publish');
  // The name is cut from 200 to 96 characters. Ann owns the channel and subscribes to it but isn't
  // counted twice, so with bob there are 2 members.
  assert.deepEqual(
    [record.domain, String(record.name).length, record.members, record.type, record.del],
    [DOMAIN, 96, 2, 'channel', false],
  );
  // The signature covers the record's JSON text, so its fields must come back from parsing in the
  // order in which they were signed. The key to check it with is in the record itself.
  assert.ok(ed25519Verify(hexToBytes(String(record.ed)), utf8(JSON.stringify(record)), hexToBytes(sig)));

  // A room that is gone is withdrawn until the registry has confirmed it.
  answer = 500;
  // Of the three syncs the first is refused, the second confirmed, and the third has nothing left
  // to send, which makes two withdrawals after the one publication.
  store.deleteRoom(open.id);
  await rooms.registrySyncAll();
  answer = 200;
  await rooms.registrySyncAll();
  await rooms.registrySyncAll();
  assert.deepEqual(
    heard.slice(1).map(({ path, record }) => [path, record.del]),
    Array(2).fill(['/api/unpublish', true]),
  );

  // A room whose id ends in another domain than this server's is published under the domain of the
  // id.
  const former = { ...open, id: '!1:former.test', privacy: 'public' } as const;
  store.saveRoom(former);
  await rooms.registryPublishRoom(former);
  assert.equal(heard.at(-1)?.record.domain, 'former.test', 'the registry takes no other');

  // Decoded and trimmed, this is the single letter `x`, which is too short, while the two letters
  // below are enough.
  assert.equal((await ann.get('groups/search?q=+x+')).status, 400);
  // The registry's extra field `asked` isn't passed on, and its address is added.
  const found = { results: [{ roomId: '!0:x' }], registry: registryUrl };
  assert.deepEqual((await ann.get('groups/search?q=xy')).body, found);
  // Connections kept alive would otherwise outlast `close` and could still serve the next search.
  registry.closeAllConnections();
  registry.close();
  assert.equal((await ann.get('groups/search?q=xy')).status, 502);
});

test('a message is deleted for everyone wherever it is held', async (t) => {
  const asked: string[] = [];
  const { as, store } = await start(t, {
    peer: (domain, path) => {
      // Keeps the domain and the last part of the path, enough to show which servers were asked
      // and for what.
      asked.push(`${domain} ${path.split('/').at(-1)}`);
      return { status: 200, data: { ok: true, affected: 3 } };
    },
  });
  const [ann, bob] = [as('ann'), as('bob')];
  const remove = async (body: object) => {
    const reply = await ann.post('messages/delete', body);
    return [reply.status, reply.body.affected, reply.body.forwarded];
  };
  // All three lie in bob's history, and only the sender differs or the peer that is named later.
  for (const [msgId, from] of [
    ['mine', ann.userId],
    ['far', ann.userId],
    ['hers', bob.userId],
  ] as const) {
    store.appendHistory(bob.userId, { envelope: { to: bob.userId, from, msgId } });
  }
  store.appendHistory(bob.userId, { envelope: { to: bob.userId, from: 'eve:x.test', msgId: 'theirs' } });
  assert.deepEqual(await remove({ msgId: 'mine', peer: bob.userId }), [200, 2, undefined]);
  // The first deletion has left nothing to find, so repeating it gives 404.
  assert.deepEqual(await remove({ msgId: 'mine', peer: bob.userId }), [404, undefined, undefined]);
  // A message that waits to be sent is in no history yet, and is found by its id and peer all the
  // same.
  store.putScheduled({ id: 's', userId: ann.userId, at: 1, peer: bob.userId, msgId: 'due' });
  assert.deepEqual(await remove({ msgId: 'due', peer: bob.userId }), [200, 1, undefined]);
  assert.deepEqual(await remove({ msgId: 'theirs' }), [403, undefined, undefined]);
  // The room's homeserver does the work, and its count of 3 is passed on.
  assert.deepEqual(await remove({ msgId: 'post', roomId: '!0:far.test' }), [200, 3, undefined]);
  // Ann names a peer elsewhere, so bob's copy is not touched. The request is forwarded, and the 3
  // of the other server isn't counted as deleted here.
  assert.deepEqual(await remove({ msgId: 'far', peer: 'cid:far.test' }), [200, 0, true], 'bob keeps his');
  assert.deepEqual(asked, ['far.test room-op', 'far.test delete-request']);
  assert.deepEqual(await remove({}), [400, undefined, undefined]);
  // The message hasn't arrived, so there is nothing to delete; a mark with recipient, message and
  // sender is kept instead. It must bear the sender's full id, also when that is of another
  // domain.
  for (const eve of [as('eve'), as('eve', 'also.test')]) {
    await eve.post('messages/delete', { msgId: 'on its way', peer: bob.userId });
    assert.ok(store.isPurged(bob.userId, 'on its way', eve.userId), eve.userId);
  }
});

test('the reactions of a room with years of posts are compressed for whoever reads that', async (t) => {
  const { user, request, store, port } = await start(t);
  const { userId, token } = user('ann');
  const { body: room } = await request('POST', 'rooms/create', { token, body: { type: 'channel' } });
  // Put into the store directly, one reaction for each of 500 posts, to make the answer large.
  for (let post = 0; post < 500; post++) store.toggleReaction(room.id, `post ${post}`, '👍', userId);
  // Uses `fetch` to set the accepted encoding. It unpacks the body by itself, while
  // `content-length` still gives the size as sent.
  async function read(encoding: string) {
    const path = `/_tarvesk/client/v1/rooms/channel/reactions?roomId=${room.id}`;
    const headers = { authorization: `Bearer ${token}`, 'accept-encoding': encoding };
    const reply = await fetch(`http://127.0.0.1:${port}${path}`, { headers });
    return { bytes: Number(reply.headers.get('content-length')), body: await reply.json() };
  }
  // `identity` is asked for by name, because `fetch` would otherwise offer compression of its own
  // accord.
  const [packed, plain] = [await read('gzip'), await read('identity')];
  assert.equal(Object.keys(packed.body.reactions).length, 500);
  assert.deepEqual(packed.body, plain.body);
  // The entries are nearly alike, so the packed answer has to be under an eighth of the plain one.
  assert.ok(packed.bytes < plain.bytes / 8, `${packed.bytes} of ${plain.bytes} bytes`);
});
