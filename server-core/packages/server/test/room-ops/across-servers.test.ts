/*
 * Rooms at home on home.test are used by members of other homeservers, all running in this
 * process, and the checks look at what each server answers and keeps. A member's `run` takes the
 * path of a client, through his own server to the room's home, while `postSigned` speaks as one
 * server to another. Several tests put a server of their own into a `resolver`, between the two
 * sides or in place of one. Others may hear of a change after its reply, hence `eventsSettled`
 * before reading what reached them.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { HOUR_MS } from '@tarvesk/basics';
import { sendJson } from '@tarvesk/platform';
import { fieldsOf } from '@tarvesk/wire';
import { listen, serve } from '../../../../../tests/ports.ts';
import { peerPays } from '../../src/accounts/intake.ts';
import { SIGNATURE_REFUSALS } from '../../src/federation/check.ts';
import { createForwarding } from '../../src/room-ops/forward.ts';
import { FED } from '../federation/homeserver.ts';
import { startRoom } from './fixture.ts';

const BOB = 'bob:home.test';
const CID = 'cid:far.test';

test('a server acts in a room for its own users only', async (t) => {
  const { home, members, roomId, ann } = await startRoom(t, [BOB, CID], { type: 'group' });
  const [, cid] = members;
  const far = cid.server;
  const op = (body: object) =>
    far.postSigned('home.test', 'room-op', { op: 'channel-keys', roomId, ...body });
  // The signing server's domain has to match that of `me`: CID passes from far.test, BOB of
  // home.test gets 403. `constructor` is a name that plain objects inherit, so a bare look-up by
  // name would find something; it has to end as 400 like any unknown operation.
  for (const [name, body, status] of [
    ['its own user', { me: CID }, 200],
    ['another server’s user', { me: BOB }, 403],
    ['nobody', {}, 403],
    ['a room of its own', { me: CID, roomId: '!0123456789abcdef:far.test' }, 404],
    ['an unknown operation', { me: CID, op: 'constructor' }, 400],
    ['diagnostics without the right', { me: CID, op: '__diag' }, 403],
  ] as const) {
    assert.equal((await op(body)).status, status, name);
  }
  assert.equal(await cid.run('get', { roomId: `${roomId}~${'AB'.repeat(12)}` }), '404 Комната не найдена');
  // Names in the parameters don't change in whose name and what is asked.
  assert.equal(
    (await cid.run('channel-post', { op: 'gk-convert', me: ann.userId, epoch: 1, ct: 'c' })).rseq,
    1,
  );
  assert.equal(home.store.channelPageR(roomId)[0]?.from, CID);
  // Parameters that make an operation fail cost others nothing.
  const odd = cid.run('channel-delete', { msgId: {} });
  // The three run at once, so the posts share the home with the failing deletion. A refusal is a
  // string without `ok`, which lets its text show in the list.
  const answers = await Promise.all([cid.post('a'), ann.post('b'), odd]);
  assert.deepEqual(
    answers.map((answer) => answer.ok ?? answer),
    [true, true, '400 Неверный запрос: объект вместо текста'],
  );
});

test('a changed picture crosses to another server once, however many there ask for it', async (t) => {
  const { home, members, ann } = await startRoom(t, [CID, 'dan:far.test'], { type: 'group' });
  const { resolver } = members[0].server.cfg;
  const base = resolver['home.test'];
  const answers: string[] = [];
  // A relay takes the place of home.test for far.test and keeps the text of each answer. `base`
  // was read before, or the relay would call itself. Only a POST gets a body, as `fetch` throws on
  // one with GET.
  resolver['home.test'] = await serve(t, async (req, res) => {
    const { method = '', url = '' } = req;
    const answer = await fetch(base + url, { method, ...(method === 'POST' && { body: await text(req) }) });
    answers.push(await answer.text());
    res.writeHead(answer.status).end(answers.at(-1));
  });
  const asked = () => Promise.all(members.map(async ({ run }) => (await run('get')).avatar));
  for (const data of ['AAAA', 'BBBB']) {
    const avatar = { mime: 'image/png', data };
    await ann.run('profile', { avatar });
    await home.rooms.eventsSettled();
    assert.deepEqual(await asked(), [avatar, avatar]);
  }
  // Both members got both pictures, though no answer that passed the relay held their data, just a
  // tag. The relay sees what far.test asks of home.test, not what home.test sends by itself.
  assert.doesNotMatch(answers.join(), /AAAA|BBBB/);
  assert.match(answers.join(), /avatarTag/);
  await ann.run('profile', { avatar: null });
  assert.deepEqual(await asked(), [null, null]);
});

test('people on an older server are told one by one, and together once it is updated', async (t) => {
  const { clock, home, members, ann } = await startRoom(t, [CID, 'dan:far.test'], { type: 'group' });
  const { resolver } = home.cfg;
  const base = resolver['far.test'];
  let isOld = true;
  const posts: string[] = [];
  // Plays far.test before its update: `room-news` gets 404 as an unknown route, and all else goes
  // to the real server. `isOld` is looked at for each request, so the update can happen midway.
  resolver['far.test'] = await serve(t, async (req, res) => {
    const { method = '', url = '' } = req;
    const body = method === 'POST' ? await text(req) : undefined;
    const route = url.slice(FED.length);
    if (method === 'POST') posts.push(route);
    const answer =
      isOld && route === 'room-news'
        ? Response.json({ error: 'Неизвестный маршрут' }, { status: 404 })
        : await fetch(base + url, { method, ...(body && { body }) });
    res.writeHead(answer.status).end(await answer.text());
  });
  // Emptying `posts` with `splice` leaves each call with the routes of its own message. Every
  // member must have heard of it exactly once, by whichever route.
  async function postsFor(msgId: string): Promise<string[]> {
    await ann.post(msgId);
    await home.rooms.eventsSettled();
    for (const member of members) assert.deepEqual(member.heard(), ['channel-post']);
    return posts.splice(0);
  }
  const each = ['channel-evt', 'channel-evt'];
  // The first message tries `room-news`, gets 404 and falls back to one `channel-evt` for each of
  // the two members: three requests.
  assert.deepEqual(await postsFor('a'), ['room-news', ...each]);
  isOld = false;
  // The server would take `room-news` by now, but the refusal is remembered, so this message goes
  // one by one without trying. An hour later on the test's clock it is tried again, and one
  // request serves both members.
  assert.deepEqual(await postsFor('b'), each);
  clock.now += HOUR_MS;
  assert.deepEqual(await postsFor('c'), ['room-news']);
  assert.deepEqual(home.lines, [], 'its operator is told of no fault');
});

test('a stranger to the room pays for what is noted of his deletions', async (t) => {
  const { home, members, roomId } = await startRoom(t, [CID], { type: 'group' });
  const take = t.mock.method(home.intake.needful, 'take');
  const deletion = { op: 'channel-delete', roomId, me: 'dan:far.test', msgId: 'nowhere' };
  assert.equal((await members[0].server.postSigned('home.test', 'room-op', deletion)).status, 404);
  // Just one charge, to dan under the server that signed for him, although the deletion itself
  // ended as 404.
  assert.deepEqual(
    take.mock.calls.map(({ arguments: [payer] }) => payer),
    [peerPays('far.test', 'dan:far.test')],
  );
});

test('while clocks differ, nobody is told that he has no right to write', async () => {
  const answerTo = async (error: string) => {
    // Both answers are 403 and differ in their text alone. An expired signature says nothing about
    // the user's rights, so it turns into 502; a ban stays 403.
    const forward = createForwarding({ federationAsk: async () => ({ status: 403, data: { error } }) });
    return (await forward('far.test', { op: 'channel-post', me: BOB })).status;
  };
  assert.deepEqual(
    [await answerTo(SIGNATURE_REFUSALS.expired), await answerTo('Вы забанены в этой комнате')],
    [502, 403],
  );
});

test('an owner on another homeserver renames his room', async (t) => {
  const { ann, members, stored } = await startRoom(t, [CID], { type: 'group' });
  const [cid] = members;
  await ann.run('transfer', { newOwner: CID });
  const avatar = { mime: 'image/png', data: 'aa' };
  assert.equal((await cid.run('profile', { name: 'Новое', description: 'о нас', avatar })).name, 'Новое');
  assert.deepEqual([stored().description, stored().avatar], ['о нас', avatar]);
});

test('who was banned writes and edits past the room’s home for nobody, and who is in it for all', async (t) => {
  const members = [CID, 'dan:far.test', 'eve:evil.test'];
  const { ann, roomId, stored, change, ...room } = await startRoom(t, members, {
    type: 'group',
    gk: false,
  });
  const [cid, dan, eve] = room.members;
  assert.ok(eve);
  // Four writes to dan: cid sends and edits through far.test's own code, then eve's server posts a
  // `send` and an `edit` directly. For `in` that leaves three messages, because eve's edit has the
  // same id, `edit in`, as the one from cid and adds no entry.
  const write = async (text: string) => {
    const envelope = (from: string) => ({ from, to: dan.userId, msgId: `${text} ${from}`, roomId });
    await cid.server.messages.send(CID, envelope(CID));
    await cid.server.messages.edit(CID, `edit ${text}`, [envelope(CID)]);
    for (const route of ['send', 'edit']) {
      await eve.server.postSigned('far.test', route, { ...envelope(eve.userId), msgId: `${route} ${text}` });
    }
  };
  const held = () => dan.server.heldBy(dan.userId).map((one) => one?.msgId);
  await write('in');
  const written = ['in cid:far.test', 'edit in', 'send in'];
  assert.deepEqual(held(), written);
  // Both are shut out at the room's home, but their copies go to far.test without passing it, so
  // far.test itself has to heed the ban.
  for (const { userId } of [cid, eve]) await ann.run('ban', { userId });
  await write('out');
  assert.deepEqual(held(), written);
  // What one member has read is no way to another.
  const edit = { from: eve.userId, to: CID, msgId: 'send in', roomId };
  await eve.server.postSigned('far.test', 'edit', edit);
  assert.ok(!cid.server.heldBy(CID).some((one) => one?.msgId === edit.msgId));
  // Nobody is banned and cid is a member again, so it is `gk` that holds his plain envelopes back
  // now; eve is not added back.
  change({ banned: [], members: stored().members.concat(CID), gk: true });
  await write('unsigned');
  assert.deepEqual(held(), written);
  // No answer is no refusal.
  await ann.server.goDark();
  // With home.test out of reach far.test can't learn who belongs to the room, and it lets messages
  // through instead of losing them.
  await write('dark');
  assert.ok(held().length > written.length);
});

test('an older home is asked not to tell him who leaves that he was removed', async (t) => {
  const { home, members, stored } = await startRoom(t, [CID], { type: 'group' });
  const asked = t.mock.method(home.rooms, 'roomOp');
  await members[0].run('leave');
  assert.ok(!stored().members.includes(CID));
  assert.equal(asked.mock.calls[0]?.arguments[2].devicesKnow, true);
});

test('who has left a group still corrects what its members have read, and its home takes nothing from the banned', async (t) => {
  const members = [CID, 'eve:evil.test'];
  const { clock, ann, roomId, ...room } = await startRoom(t, members, { type: 'group', gk: false });
  const [cid, eve] = room.members;
  const copies = [ann, cid].map(({ userId }) => ({ from: eve.userId, to: userId, msgId: 'm', roomId }));
  const said = async (body: string) => {
    clock.now += 60_000;
    for (const copy of copies)
      await eve.server.postSigned(copy.to.split(':')[1] ?? '', 'edit', { ...copy, body });
    return [ann, cid].map(({ userId, server }) => fieldsOf(server.heldBy(userId)[0]).body);
  };
  await eve.run('send', { envelopes: copies });
  await eve.run('leave');
  assert.deepEqual(await said('corrected'), ['corrected', 'corrected']);
  // After the ban only ann's copy is looked at, the one on the room's home; it keeps the earlier
  // text.
  await ann.run('ban', { userId: eve.userId });
  assert.equal((await said('insult'))[0], 'corrected');
});

test('whatever a room’s home answers, its members stay signed in', async (t) => {
  const { members } = await startRoom(t, [CID, 'dan:far.test'], { type: 'group' });
  const [cid] = members;
  let answer: [status: number, body: unknown] = [200, {}];
  const evil = createServer((req, res) => {
    req.resume();
    if (answer[0] === 302) res.writeHead(302, { location: '/elsewhere' }).end();
    else sendJson(res, answer[0], answer[1] as object);
  });
  const port = await listen(evil);
  t.after(() => void evil.close());
  cid.server.cfg.resolver['evil.test'] = `http://127.0.0.1:${port}`;
  const ask = () => cid.server.rooms.clientRoomOp('get', CID, { roomId: '!0123456789abcdef:evil.test' });
  const refused = {
    status: 502,
    data: { error: 'Домашний сервер комнаты недоступен', code: 'server-unreachable' },
  };
  // A 401 handed on would look to the member's client like a verdict on its own token, so it turns
  // into 502, as does a redirect. A body that is an array becomes `{}`, while an ordinary 403
  // passes unchanged.
  for (const [given, expected] of [
    [[401, { error: 'Нужен токен' }], refused],
    [[302, {}], refused],
    [[200, ['no object']], { status: 200, data: {} }],
    [[403, { error: 'no' }], { status: 403, data: { error: 'no' } }],
  ] as const) {
    answer = given as typeof answer;
    assert.deepEqual(await ask(), expected);
  }
  // Open connections are cut first, so that the last request can't travel over one of them and has
  // to fail.
  evil.closeAllConnections();
  evil.close();
  assert.deepEqual(await ask(), refused);
});

test('a message to a pairwise group goes to its participants only', async (t) => {
  const { home, ann, members } = await startRoom(t, [BOB, CID], { type: 'group', gk: false });
  const [bob, cid] = members;
  const eve = home.user('eve');
  // `from` names ann although bob is the sender; the stored copies must carry BOB.
  const to = (userId: string) => ({ to: userId, msgId: 'm1', toDevice: 'd', from: ann.userId });
  const envelopes = [BOB, CID, eve, ann.userId].map(to);
  // Of six entries three count: bob himself, cid and ann. Eve is no participant, and `null` and an
  // object in place of an id are dropped without failing the rest.
  assert.equal((await bob.run('send', { envelopes: [...envelopes, null, { to: {} }] })).fanout, 3);
  // Answered only when every copy is stored.
  assert.deepEqual(
    [home.heldBy(ann.userId), cid.server.heldBy(CID)].map(([held]) => [held?.from, held?.type]),
    [
      [BOB, 'room-message'],
      [BOB, 'room-message'],
    ],
  );
  assert.deepEqual(home.heldBy(eve), []);
  assert.equal((await bob.run('send', { envelopes: 'all' })).fanout, 0);
});

test('who has left a group still brings what he wrote to those who were there, and to nobody else', async (t) => {
  const { home, ann, members, clock } = await startRoom(t, [BOB, CID], { type: 'group', gk: false });
  const [bob] = members;
  const send = (to: string) =>
    bob.run('send', { envelopes: [{ to, msgId: 'm1', toDevice: 'd', redeliver: true }] });
  await send(ann.userId);
  // Eve joins a moment after m1 was written, which sets her apart from cid: bob may still bring m1
  // to cid once he has left, but not to her.
  clock.now++;
  const eve = home.user('eve');
  await ann.run('invite', { userId: eve });
  await bob.run('leave');
  assert.equal((await send(CID)).fanout, 1);
  assert.match(String(await send(eve)), /403/);
  assert.deepEqual(home.heldBy(eve), []);
});

test('an owner learns whom the room does not reach', async (t) => {
  const { ann, home, roomId, stored, change } = await startRoom(t, [BOB, CID], { type: 'channel' });
  // silent.test has no server in the test's network, so these two can't be reached at all;
  // far.test does answer, but with 404 for cid. The reasons have to tell the two cases apart.
  change({ subscribers: [...stored().subscribers, 'x:silent.test', 'y:silent.test'] });
  home.store.putUser(BOB, { publicBundle: { ik: 'x' } });
  const { status, data } = await home.rooms.diagnose(ann.userId, roomId);
  assert.equal(status, 200);
  const { report } = data as { report: { user: string; reachable: boolean; reason: string }[] };
  assert.deepEqual(
    report.map(({ user, reachable }) => [user, reachable]),
    [
      [BOB, true],
      [CID, false],
      ['x:silent.test', false],
      ['y:silent.test', false],
    ],
  );
  assert.match(report[1]?.reason ?? '', /^сервер «far.test» отвечает .*HTTP 404/);
  assert.match(report[2]?.reason ?? '', /^не достучались до «silent.test»/);
});
