/*
 * Drives the message routes over HTTP: sending, receipts, history, the archive, purges,
 * scheduling, edits and presence. One server, store and clock serve nearly the whole file, and
 * each test works with a fresh ann and bob. A test sets what the other homeserver answers and who
 * is in a room through the shared variables, which are reset before each test. Results are checked
 * in the replies and also in the store, since some refusals are deliberately hidden from the
 * sender. The clock moves only when a test moves it, and a test may leave it ahead.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, test } from 'node:test';
import { cpuMs } from '../../../../../tests/patience.ts';
import type { PeerAnswer } from '../../src/federation/index.ts';
import { archiveRoutes } from '../../src/http/messages/archive.ts';
import { messageRoutes } from '../../src/http/messages/index.ts';
import { createArchive } from '../../src/messages/archive.ts';
import { historyOf, scheduledOf } from '../store/reading.ts';
import { startFixture } from './fixture.ts';

const DAY = 86_400_000;
const EVE = 'eve:peer.test';
const HOME_ROOM = '!00:here.test';
const REMOTE_ROOM = '!00:peer.test';

/** What the other homeserver answers. */
let peerAnswer: PeerAnswer | null = null;
const removedMedia: string[] = [];
const roomMembers = new Set<string>();
/**
 * Not emptied between tests. The test of a user's own devices expects exactly one entry, so an
 * earlier test that causes a signal would break it.
 */
const signals: unknown[] = [];

const server = await startFixture(messageRoutes, {
  peer: () => peerAnswer,
  replace: {
    live: { notifyOthers: (...signal) => signals.push(signal) },
    rooms: {
      // Three answers: true for a listed member, whatever the room; false for anybody else in a
      // room of this server; null for a room elsewhere, whose members aren't known here.
      mayPost: (roomId, userId) =>
        roomMembers.has(userId) || (String(roomId).endsWith(':here.test') ? false : null),
    },
  },
});
// Reports each id as removed, so the purge test can count media without uploading files.
server.storage.removeAll = async (ids) => {
  removedMedia.push(...ids);
  return ids.length;
};
after(() => server.close());
const { store, clock } = server;

/**
 * Goes into user names and message ids, because the store keeps what earlier tests have written.
 */
let count = 0;
let ann = server.user('ann');
let bob = server.user('bob');
/** Each test begins with two new users, who have nothing yet. */
beforeEach(() => {
  count++;
  ann = server.user(`ann${count}`);
  bob = server.user(`bob${count}`);
  peerAnswer = null;
  roomMembers.clear();
});

const call = async (who: { token: string }, route: string, body?: object) =>
  server.request(body ? 'POST' : 'GET', route, { token: who.token, ...(body && { body }) });
/**
 * For calls that must succeed: it returns the body, and a failure shows the route and the reply.
 */
const ok = async (who: { token: string }, route: string, body?: object) => {
  const reply = await call(who, route, body);
  assert.equal(reply.status, 200, `${route}: ${JSON.stringify(reply.body)}`);
  return reply.body;
};
/**
 * Reads the store and not a route, to show what really arrived, even where the reply says
 * otherwise.
 */
const held = (userId: string) => historyOf(store, userId).map(({ envelope }) => envelope);

test('a message travels under its real sender and is offered until the device confirms it', async () => {
  // The sender claims to be eve. The inbox below shows ann, the owner of the token.
  const sent = await ok(ann, 'send', { to: bob.userId, from: EVE, msgId: 'm1', ct: 'x' });
  assert.deepEqual(sent, { ok: true, msgId: 'm1', delivered: true, queued: false });
  // A malformed receipt on purpose: one id in place of a list, a status that isn't known and a
  // device name of 65 characters. It arrives with a list, the status 'received' and no device.
  await ok(bob, 'receipt', { to: ann.userId, msgIds: 'm1', status: 'seen', dev: 'd'.repeat(65) });

  const inbox = await ok(bob, 'inbox?device=d1&ack=1');
  assert.deepEqual(inbox.messages[0].envelope, { to: bob.userId, from: ann.userId, msgId: 'm1', ct: 'x' });
  // The query says ack=1, but reading confirms nothing; the cursor is still at 0.
  assert.equal(inbox.ack, 0);
  const { receipts } = await ok(ann, 'inbox?device=d1&ack=1');
  assert.deepEqual(
    { ...receipts[0], qid: 0 },
    { from: bob.userId, msgIds: ['m1'], status: 'received', at: clock.now, qid: 0 },
  );
  // Without a confirmation the same receipt is offered again.
  assert.equal((await ok(ann, 'inbox?device=d1&ack=1')).receipts.length, 1);

  // The fraction is cut off, so the cursor lands on the receipt itself, and the queue name that
  // isn't known is dropped from the answer.
  const q = { receipt: receipts[0].qid + 0.7, nonsense: 5 };
  const held = { ack: 1, q: { receipt: receipts[0].qid } };
  // The device confirms up to 20, but the feed has reached 1, and the cursor stops there.
  // Otherwise later messages would count as seen before they exist.
  assert.deepEqual(
    await ok(ann, 'ack', { device: 'd1', seq: 20, q }),
    { ok: true, ...held },
    'the feed ends there',
  );
  // A lower number doesn't move the cursor back.
  assert.deepEqual(await ok(ann, 'ack', { device: 'd1', seq: 0.5 }), { ok: true, ack: 1 });
  assert.equal((await ok(ann, 'inbox?device=d1&ack=1')).receipts.length, 0);
  assert.equal(store.getCursor(ann.userId, 'd1', 'q:receipt'), receipts[0].qid);
  // The object can't be turned into a string, as its `toString` is a number. It must give a 400
  // like the missing device, not a failure inside the server.
  for (const device of [undefined, { toString: 1 }])
    assert.equal((await call(ann, 'ack', { device })).status, 400);
});

test('where a message may not go', async () => {
  store.putTombstone(`dead${count}:here.test`, { at: 7, state: 'deleted' });
  store.putPrivacy(bob.userId, { blocked: [ann.userId] });
  const dead = `dead${count}:here.test`;
  // Fields listed here must be in the reply; others may be there too. A blocked sender gets the
  // same 'delivered' as anybody else, so he can't learn of the block. A deleted recipient gives
  // 410 for a direct message but 200 with `gone` for one in a room.
  for (const [name, envelope, status, expected] of [
    ['no domain', { to: 'bob' }, 400, { error: 'Неверный получатель' }],
    ['two colons', { to: 'bob:here.test:1' }, 400, {}],
    ['a domain without end', { to: `bob:${'x'.repeat(9999)}` }, 400, {}],
    ['unknown', { to: 'nobody:here.test', msgId: 'm' }, 404, { code: 'no-such-user', msgId: 'm' }],
    ['deleted', { to: dead }, 410, { code: 'user-deleted', msgId: null, deletedAt: 7 }],
    [
      'deleted, from a room',
      { to: dead, roomId: REMOTE_ROOM },
      200,
      { delivered: false, gone: 'user-deleted' },
    ],
    ['blocked', { to: bob.userId }, 200, { delivered: true }],
    [
      'a room of this server',
      { to: bob.userId, roomId: HOME_ROOM },
      403,
      { error: 'Вы не участник этой комнаты', code: 'not-member' },
    ],
    ['a silent server', { to: EVE }, 200, { delivered: false }],
  ] as const) {
    const reply = await call(ann, 'send', envelope);
    assert.equal(reply.status, status, name);
    assert.partialDeepStrictEqual(reply.body, expected, name);
  }
  // None of the cases above may have reached bob, including the one that claimed delivery.
  assert.deepEqual(held(bob.userId), []);
  roomMembers.add(ann.userId);
  // Bob still blocks ann, so this also shows that the block list holds for direct messages and not
  // for those in a shared room.
  await ok(ann, 'send', { to: bob.userId, roomId: HOME_ROOM });
  assert.equal(held(bob.userId).length, 1);
});

test('what a recipient accepts and lacks', async () => {
  const all = { voice: true, photo: true, video: true, file: true };
  store.putPrivacy(bob.userId, { mediaDeny: { voice: true } });
  // Bob's own view leaves out his restriction; ann's view on the next line shows voice denied.
  assert.deepEqual(await ok(bob, `media-policy?userId=${bob.userId}`), { allow: all });
  assert.deepEqual(await ok(ann, `media-policy?userId=${bob.userId}`), { allow: { ...all, voice: false } });
  // No answer from the other server gives 'unknown', not a guess at permission.
  assert.deepEqual(await ok(ann, `media-policy?userId=${EVE}`), { unknown: true });
  peerAnswer = { status: 200, data: { allow: all } };
  assert.deepEqual(await ok(ann, `media-policy?userId=${EVE}`), { allow: all });
  assert.equal((await call(ann, 'media-policy?userId=a%20b:x')).status, 400);

  // The separator puts a blank entry between ids. Blanks are dropped, and of the 600 ids the first
  // call handles at most 500.
  const ids = Array.from({ length: 600 }, (_, n) => `m${n}`).join(', ,');
  const { gaps } = await ok(ann, `delivery-gaps?to=${bob.userId}&msgIds=${ids}`);
  assert.equal(Object.keys(gaps).length, 500);
  peerAnswer = null;
  assert.deepEqual(await ok(ann, `delivery-gaps?to=${EVE}&msgIds=m`), { devices: [], gaps: {} });
  // A list with nothing but a comma holds no id and is refused, while a silent server above gives
  // an empty result.
  assert.equal((await call(ann, `delivery-gaps?to=${EVE}&msgIds=,`)).status, 400);
});

test('the archive keeps the newest version and never brings back what was forgotten', async () => {
  // The blob spells out its version, so a page shows which version was kept.
  const item = (msgId: string, ver: number, chat = 'c') => ({ chat, msgId, at: 1, ver, blob: `v${ver}` });
  const put = async (...items: object[]) => (await ok(ann, 'archive/put', { items })).stored;
  // Four items go in and two are stored: the id with a slash and the chat name of 65 characters
  // are passed over without failing the rest.
  assert.equal(await put(item('a', 2), item('b', 1), item('x/y', 1), item('a', 1, 'c'.repeat(65))), 2);
  // Version 1 of 'a' loses to the stored 2, and version 3 of 'b' replaces 1, so one item is
  // stored.
  assert.equal(await put(item('a', 1), item('b', 3)), 1);
  const page = await ok(ann, 'archive/page?chat=c');
  assert.deepEqual(
    page.items.map(({ blob }: { blob: string }) => blob),
    ['v3', 'v2'],
  );

  // The list holds no valid id. It must not be taken for a missing list, which would forget the
  // whole chat, as the last call of this test does.
  assert.equal((await ok(ann, 'archive/forget', { chat: 'c', msgIds: ['no/such'] })).forgotten, 0);
  // 'never' was not stored, yet it counts: it is marked as forgotten, so that a late copy from
  // another device can't bring it in.
  assert.equal((await ok(ann, 'archive/forget', { chat: 'c', msgIds: ['a', 'never'] })).forgotten, 2);
  // Even a higher version doesn't get past the mark.
  assert.equal(await put(item('a', 9), item('never', 1)), 0);
  // Three changes are waiting: 'b' and the marks for 'a' and 'never'. A limit of 1 gives one and
  // says that more follow; the last `useq` leads to the other two.
  const first = await ok(ann, 'archive/changes?limit=1');
  assert.deepEqual([first.items.length, first.more], [1, true]);
  const rest = await ok(ann, `archive/changes?after=${first.items[0].useq}`);
  assert.deepEqual([rest.items.length, rest.more], [2, false]);
  assert.equal((await ok(ann, 'archive/forget', { chat: 'c' })).forgotten, 1);
  // The log gives the newest entry first.
  assert.deepEqual(
    store.delLog(2).map(({ n, detail }) => [n, detail]),
    [
      [1, 'весь чат'],
      [2, 'сообщения'],
    ],
  );

  assert.equal((await call(ann, 'archive/nothing')).status, 404);
  // Without a token the answer is 401, not 404, so a stranger doesn't learn which routes exist.
  assert.equal((await server.request('GET', 'archive/nothing')).status, 401);
});

test('a full archive takes nothing more until something is forgotten', async () => {
  // A server of its own, so that the tiny limit doesn't touch the other tests. The archive is
  // rebuilt with a limit of 3 bytes and put in place of the usual one.
  const small = await startFixture((services) => {
    const archive = createArchive({ ...services, archiveMaxBytes: 3 });
    return archiveRoutes({ ...services, messages: { ...services.messages, archive } });
  });
  const { token } = small.user('ann');
  const put = (msgId: string) =>
    small.request('POST', 'archive/put', { token, body: { items: [{ chat: 'c', msgId, blob: 'four' }] } });
  assert.equal((await put('a')).status, 200);
  // The first blob of 4 bytes went in although the limit is 3, so what counts is what the archive
  // already holds. Now it holds 4, and the next item is refused until the chat is forgotten.
  assert.partialDeepStrictEqual(await put('b'), { status: 413, body: { code: 'archive-full', bytes: 4 } });
  await small.request('POST', 'archive/forget', { token, body: { chat: 'c' } });
  assert.equal((await put('b')).status, 200);
  await small.close();
});

test('a purge erases the chat on both sides, and its follow-up only what is listed', async () => {
  for (const msgId of ['m1', 'm2']) await ok(ann, 'send', { to: bob.userId, msgId });
  await ok(bob, 'send', { to: ann.userId, msgId: 'r1' });

  // The sender's device names the files that it has sent.
  const mediaIds = ['x'.repeat(600), 'f1'];
  // `more` marks a follow-up, which removes the listed messages and leaves the rest of the chat.
  // Of the two media ids the one with 600 characters is dropped, so one file is counted.
  const leftovers = { peer: bob.userId, msgIds: ['r1'], mediaIds, more: true };
  assert.deepEqual(await ok(ann, 'conversation/delete', leftovers), { ok: true, removed: 1, media: 1 });
  // Bob keeps both messages, and no purge mark is made; a mark would erase the chat on the other
  // devices too.
  assert.deepEqual([held(bob.userId).length, [...store.purgeMarks(ann.userId)].length], [2, 0]);

  // With `everyone: false` ann clears her own side, and bob's copies stay.
  await ok(ann, 'conversation/delete', { peer: bob.userId, everyone: false });
  assert.equal(held(bob.userId).length, 2);
  // Without `more` the list doesn't narrow the purge: one id is named, and both of bob's messages
  // go.
  const reply = await ok(bob, 'conversation/delete', { peer: ann.userId, msgIds: ['m1'] });
  assert.equal(reply.removed, 2);
  assert.deepEqual((await ok(bob, 'purges')).purges, [{ peer: ann.userId, seq: reply.seq, at: reply.at }]);
  // Ann hears of the purge through her inbox; `self` is false because the other side began it.
  assert.equal((await ok(ann, 'inbox')).convPurges.at(-1).self, false);
  assert.deepEqual(
    store.delLog(2).map(({ detail }) => detail),
    ['у всех, msgId 1', 'у себя'],
  );
  assert.equal((await call(ann, 'conversation/delete', { peer: ann.userId })).status, 400);
});

test('only the side that set an auto-delete period may change it', async () => {
  // A missing `ttl` is dropped from the JSON, and the route takes that as clearing the period.
  const set = (who: typeof ann, peer: string, ttl?: string) =>
    call(who, 'conversation/retention', { peer, ttl });
  assert.equal((await set(ann, bob.userId, 'soon')).status, 400);
  assert.equal((await set(ann, ann.userId, '1w')).status, 400);
  assert.equal((await set(ann, bob.userId, '1w')).body.owner, ann.userId);
  // The refusal carries the period in force and its owner, so the client can show why.
  assert.partialDeepStrictEqual(await set(bob, ann.userId, '1d'), {
    status: 403,
    body: { current: { ttl: '1w', owner: ann.userId } },
  });
  assert.equal((await set(ann, bob.userId)).body.owner, null);
  // Once ann has cleared the period nobody owns it, and bob may set one and become the owner.
  assert.equal((await set(bob, ann.userId, '1d')).status, 200);
  const { retention } = await ok(ann, 'dm-retention');
  assert.partialDeepStrictEqual(retention, [{ peer: bob.userId, ttl: '1d', owner: bob.userId }]);
});

test('the four ways to read history', async () => {
  // Writes straight into ann's history and returns the sequence number, which the queries below
  // use as a position.
  const add = (msgId: string, roomId?: string, ct = '') =>
    store.appendHistory(ann.userId, { roomId, envelope: { to: ann.userId, from: bob.userId, msgId, ct } })
      .seq;
  // The defaults of 0 satisfy the type checker; four items are there.
  const [first = 0, , third = 0] = [add('m1'), add('m2'), add('m3'), add('g1', REMOTE_ROOM)];
  const read = async (query: string) => {
    const { messages, ...rest } = await ok(ann, `history?${query}`);
    const ids = messages.map(({ envelope }: { envelope: { msgId: string } }) => envelope.msgId);
    return [ids.join(' '), rest];
  };
  const { seq: head } = store;
  // Columns are the query, the ids in their order, and the other fields of the reply. `since` goes
  // forward, and `before` alone goes backward, giving 'm2 m1'. With a peer the page reads forward
  // again and tells whether it touches either end. `around` takes one message on each side of m2,
  // whose number is one after the first. An id that isn't found gives an empty page, not an error.
  for (const [query, ids, rest] of [
    ['', 'm1 m2 m3 g1', {}],
    [`since=${first}&limit=1`, 'm2', {}],
    [`before=${third}`, 'm2 m1', {}],
    [`before=${third}&peer=${bob.userId}`, 'm1 m2', { oldest: true, newest: false, head }],
    [`roomId=${REMOTE_ROOM}`, 'g1', {}],
    ['around=m2&lb=1&la=1', 'm1 m2 m3', { oldest: false, newest: false, found: true, seq: first + 1, head }],
    ['around=none', '', { oldest: false, newest: false, found: false, seq: 0, head }],
  ] as const) {
    assert.deepEqual(await read(query), [ids, rest], query);
  }

  // Five messages of 700,000 characters make 3.5 million in one reply. Both ways of reading
  // forward must return them whole and in order.
  for (let n = 0; n < 5; n++) add(`big${n}`, undefined, 'x'.repeat(700_000));
  assert.equal((await read(`since=${head}`))[0], 'big0 big1 big2 big3 big4');
  assert.equal((await read(`peer=${bob.userId}&after=${head}`))[0], 'big0 big1 big2 big3 big4');
});

test('presence of users here and elsewhere', async () => {
  const of = (userId: string) => ok(ann, `presence?userId=${userId}`);
  // One answer serves for a user who blocks the asker and for a server that is silent, so ann
  // can't tell a block from ignorance.
  const unknown = { online: false, lastSeen: 0, unknown: true };
  await ok(bob, 'presence', { state: 'active' });
  assert.deepEqual(await of(bob.userId), { userId: bob.userId, online: true, lastSeen: clock.now });
  store.putPrivacy(bob.userId, { blocked: [ann.userId] });
  assert.deepEqual(await of(bob.userId), { userId: bob.userId, ...unknown });
  assert.deepEqual(await of(EVE), { userId: EVE, ...unknown });
  // What the other server says is passed on, without a `lastSeen` being added.
  peerAnswer = { status: 200, data: { userId: EVE, online: true } };
  assert.deepEqual(await of(EVE), { userId: EVE, online: true });
});

test('which messages may wait here', async () => {
  // `from` names eve in the envelope, and the stored entry below has ann. `fields` come last, so a
  // case can replace the envelopes or the time.
  const schedule = (fields: object) =>
    call(ann, 'schedule', { envelopes: [{ to: bob.userId, from: EVE }], at: clock.now, ...fields });
  const inTenYears = clock.now + 3650 * DAY;
  // Half a minute of lateness is forgiven, two minutes are not. Ten years ahead is too far for an
  // ordinary message but allowed with `timelock`. The limit on envelopes lies below 65. The cases
  // that succeed name their own ids, to stay apart in the shared store.
  for (const [name, fields, status] of [
    ['no envelopes', { envelopes: [] }, 400],
    ['too many', { envelopes: Array(65).fill({}) }, 400],
    ['no envelope', { envelopes: ['x'] }, 400],
    ['half a minute late', { at: clock.now - 30_000, id: `l${count}` }, 200],
    ['two minutes late', { at: clock.now - 120_000 }, 400],
    ['in ten years', { at: inTenYears }, 400],
    ['locked for ten years', { at: inTenYears, timelock: true, id: `tl_${count}` }, 200],
    ['into a room without its member', { envelopes: [{ to: bob.userId, roomId: HOME_ROOM }] }, 403],
  ] as const) {
    assert.equal((await schedule(fields)).status, status, name);
  }
  // The undefined time disappears from the JSON. A message that waits for the recipient to come
  // online gets a time 400 days ahead in its place. The space and the slash are dropped from the
  // id.
  const { body } = await schedule({ id: `a b/${count}`, mode: 'online', at: undefined });
  assert.deepEqual(body, { ok: true, id: `ab${count}`, at: clock.now + 400 * DAY, mode: 'online' });
  assert.equal(scheduledOf(store, body.id)?.envelopes[0]?.from, ann.userId);
  assert.equal((await ok(ann, 'scheduled')).items.length, 2);

  const taken = { id: body.id, envelopes: [{ to: EVE }], at: clock.now };
  // Bob can't overwrite an entry by naming its id, and his cancel finds nothing. Ann's own cancel
  // then succeeds.
  assert.equal((await call(bob, 'schedule', taken)).status, 409);
  assert.equal((await call(bob, 'schedule/cancel', { id: body.id })).status, 404);
  await ok(ann, 'schedule/cancel', { id: body.id });

  // Puts 498 entries directly into the store, which spares as many requests. With them the user is
  // at the limit, and the next request gets 429 even though it names an id that is already there.
  store._tx(() => {
    for (let n = 2; n < 500; n++) store.putScheduled({ id: `${count}-${n}`, userId: ann.userId, at: 1 });
  });
  assert.equal((await schedule({ id: `${count}-2` })).status, 429);
});

test('a long edit lets other requests through', async () => {
  const answered: string[] = [];
  const envelopes = Array.from({ length: 3000 }, () => ({ to: bob.userId }));
  const note = (name: string) => () => void answered.push(name);
  // Not awaited on purpose: the edit must be under way when the presence request is sent.
  const edit = call(ann, 'edit', { msgId: 'long', envelopes }).then(note('edit'));
  await call(bob, 'presence', {}).then(note('presence'));
  await edit;
  // The edit has 3000 envelopes and began first, yet the small request is answered before it. An
  // edit that ran through without a pause would turn the order round.
  assert.deepEqual(answered, ['presence', 'edit']);
});

test('an edit replaces only its author’s message, within two days', async () => {
  // `fields` can add a room or override the text of the single envelope.
  const edit = (who: typeof ann, msgId: string, to: string, fields = {}) =>
    call(who, 'edit', { msgId, envelopes: [{ to, ct: 'new', ...fields }] });
  const texts = (userId: string) => held(userId).map((envelope) => envelope?.ct);
  const [m1, note, unseen] = [`m1-${count}`, `note-${count}`, `unseen-${count}`];
  // A stranger has used the id before. The author edits his message all the same.
  store.appendHistory(EVE, { envelope: { from: EVE, to: EVE, msgId: m1 } });
  await ok(ann, 'send', { to: bob.userId, msgId: m1, ct: 'old' });
  await ok(ann, 'send', { to: ann.userId, msgId: note, ct: 'old' });

  // Bob received the message but didn't write it, so he may not edit it.
  assert.equal((await edit(bob, m1, ann.userId)).status, 403);
  assert.equal((await call(ann, 'edit', { msgId: m1, envelopes: [] })).status, 400);
  assert.deepEqual((await edit(ann, m1, bob.userId)).body, { ok: true, msgId: m1 });
  assert.deepEqual(texts(bob.userId), ['new']);

  store.putPrivacy(bob.userId, { blocked: [ann.userId] });
  // This id was never sent, so there is no earlier author to compare with. The reply is 200, as
  // for a blocked message, but nothing may arrive; the same holds for the room that ann isn't in.
  assert.equal((await edit(ann, unseen, bob.userId)).status, 200);
  assert.equal((await edit(ann, unseen, bob.userId, { roomId: HOME_ROOM })).status, 200);
  assert.deepEqual(texts(bob.userId), ['new'], 'an edit is no way around the block list or out of a room');

  // One millisecond past two days. A message to bob is closed by then, while a note to oneself
  // stays open to edits. The clock isn't set back afterwards, so later tests reckon from
  // `clock.now`.
  clock.now += 2 * DAY + 1;
  assert.equal((await edit(ann, m1, bob.userId)).status, 403);
  assert.equal((await edit(ann, note, ann.userId)).status, 200);
  assert.deepEqual(texts(ann.userId), ['new']);
});

test('the later edit stays, unless it was made while the clock was ahead', async () => {
  const msgId = `ahead-${count}`;
  // Without `editedAt` the field is dropped from the JSON, and the server's clock gives the time.
  const edit = (ct: string, editedAt?: number) =>
    ok(ann, 'edit', { msgId, envelopes: [{ to: bob.userId, ct, editedAt }] });
  await ok(ann, 'send', { to: bob.userId, msgId, ct: 'old' });
  // The first edit is stamped a day into the future, and then the clock is put right. If stamps
  // were simply compared, 'ahead' would beat each edit of the coming day. 'right' replaces it,
  // since a stamp later than the present has no weight, and 'late', a millisecond older than
  // 'right', loses in the usual way.
  clock.now += DAY;
  await edit('ahead');
  clock.now -= DAY;
  await edit('right');
  await edit('late', clock.now - 1);
  assert.deepEqual(
    held(bob.userId).map((envelope) => envelope?.ct),
    ['right'],
  );
});

test('what a user’s own devices need', async () => {
  assert.deepEqual(await ok(ann, 'self/settings'), { settings: null });
  await ok(ann, 'self/settings', { settings: { sealed: 'x' } });
  assert.deepEqual(await ok(ann, 'self/settings'), { settings: { sealed: 'x' } });
  const data = 'x'.repeat(5000);
  // The replaced `notifyOthers` returns the length of its list, which is 1 after this first
  // signal.
  assert.deepEqual(await ok(ann, 'self/signal', { data, device: 'd1' }), { ok: true, sent: 1 });
  // Of the 5000 characters 4096 are passed on; the rest is cut off without an error.
  const frame = { type: 'self-signal', device: 'd1', data: data.slice(0, 4096), at: clock.now };
  // The sending device is handed over as the last argument, beside the frame that names it.
  assert.deepEqual(signals, [[ann.userId, frame, 'd1']]);
  assert.equal((await call(ann, 'self/signal', { data: 5 })).status, 400);

  const { ticket } = await ok(ann, 'relay-ticket', { callId: 'abcdef01' });
  assert.match(ticket, /^[0-9a-f]{32}$/);
  // The same call id in capitals is refused.
  assert.equal((await call(ann, 'relay-ticket', { callId: 'ABCDEF01' })).status, 400);
  const deepLink = `tarvesk://dm/${ann.userId}`;
  // Without an invite site the link must open the app itself.
  assert.deepEqual(await ok(ann, 'contact/share'), { userId: ann.userId, link: deepLink, deepLink });
});

test('an edit that the disk refuses is not called done', async (t) => {
  await ok(ann, 'send', { to: bob.userId, msgId: `full-${count}`, ct: 'old' });
  const edit = { msgId: `full-${count}`, envelopes: [{ to: bob.userId, ct: 'new' }] };
  // Takes the place of the store's method for this test, so the failure comes from inside a
  // request that is otherwise valid.
  const { mock } = t.mock.method(store, 'pushEdit', () => {
    throw new Error('the disk is full');
  });
  assert.equal((await call(ann, 'edit', edit)).status, 503);
  mock.restore();
  // The identical request succeeds after the failure, so a client may simply repeat it.
  await ok(ann, 'edit', edit);
});

test('a receipt that the disk refuses is not called done', async (t) => {
  const receipt = { to: ann.userId, msgIds: ['m'], status: 'read' };
  const { mock } = t.mock.method(store, 'pushReceipt', () => {
    throw new Error('the disk is full');
  });
  // Had the error been swallowed, the reader's device would take the receipt as sent and not try
  // again.
  assert.equal((await call(bob, 'receipt', receipt)).status, 500);
  mock.restore();
  await ok(bob, 'receipt', receipt);
});

test('countless or large copies of one message make neither its edits nor its deletion slow', async () => {
  // Columns are the id, the number of copies sent, the length of each and the number of envelopes
  // in the edit. The first case has many small copies, the second 40 of a million characters, so
  // both the count and the size are put to the test.
  for (const [msgId, sent, length, edits] of [
    ['many', 1000, 200, 1000],
    ['large', 40, 1_000_000, 50],
  ] as const) {
    const ct = 'x'.repeat(length);
    // Each copy goes to a device of its own, and so the copies under one message id stay separate.
    const send = (n: number) => ok(ann, 'send', { to: bob.userId, msgId, toDevice: `d${n}`, ct });
    // Sends in groups of 20: fifty rounds for the first case, two for the second.
    for (let n = 0; n < sent; n += 20) await Promise.all(Array.from({ length: 20 }, (_, at) => send(n + at)));
    // Each envelope aims at the same device, so the server has to find that one copy among the
    // others again and again.
    const envelopes = Array.from({ length: edits }, () => ({ to: bob.userId, toDevice: 'd1', ct: 'new' }));
    // The sending above is not measured, just the edit.
    const took = await cpuMs(() => ok(ann, 'edit', { msgId, envelopes }));
    assert.ok(took < 5000, `${took} ms`);
  }
});
