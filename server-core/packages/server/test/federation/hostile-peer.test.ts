import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fieldsOf } from '@tarvesk/wire';
import { serve } from '../../../../../tests/ports.ts';
import { makeRoom } from '../../src/rooms/index.ts';
import { drainOne, historyOf, queuedFor } from '../store/reading.ts';
import { createNetwork, FED, START, startHomeserver, twoServers, until } from './homeserver.ts';

/** A homeserver that signs everything correctly, and lies in every field that it controls. */
test('a peer that signs correctly and lies changes nothing that is not its own', async (t) => {
  const { home, peer: evil, ann } = await twoServers(t, 'evil.test');
  const dan = home.user('dan');
  const room = '!room:home.test';
  const own = '!room:evil.test';
  await home.deliverLocal({ from: dan, to: ann, msgId: 'direct', text: 'true' });
  await home.deliverLocal({ from: 'x:far.test', to: ann, msgId: 'post', roomId: room, text: 'true' });
  await home.deliverLocal({ from: ann, to: ann, msgId: 'note', kind: 'selfsync', sp: dan, text: 'true' });
  await home.deliverLocal({ from: ann, to: ann, msgId: 'mine', kind: 'selfsync', text: 'true' });
  await home.deliverLocal({ from: ann, to: dan, msgId: 'mine', roomId: room, text: 'true' });
  const staff = makeRoom({ type: 'group', creator: ann, domain: 'home.test', gk: true, now: START });
  home.store.createRoom(staff);
  home.store.appendChannelPost(staff.id, { msgId: 'journal', from: dan, epoch: 1, ct: 'c', nonce: 'n' });
  home.store.setDmRetention(ann, dan, { ttl: '1d', owner: dan, at: START });
  const state = () =>
    JSON.stringify([
      historyOf(home.store, ann),
      home.store.dmRetention(ann, dan),
      [...home.store.purgeMarks(ann)],
    ]);
  home.store.addPeer(ann, dan);
  const before = state();
  const framesBefore = home.frames.length;

  const account = { type: 'account', event: 'session-revoked', roomId: own };
  const lies: [route: string, body: object, status: number][] = [
    ['send', { to: ann, from: dan, msgId: 'new' }, 403],
    ['send', { to: ann, from: 'x:evil.test:home.test', msgId: 'new' }, 403],
    ['send', { to: ann, from: dan, roomId: room, msgId: 'new' }, 403],
    ['send', { to: 'x:far.test', from: 'eve:evil.test' }, 400],
    ['send', { to: ann, from: 'eve:evil.test', msgId: { $: 1 } }, 400],
    ['send', { to: ann, from: ann, roomId: own, kind: 'selfsync', msgId: 'new' }, 403],
    ['send', { to: ann, from: 'eve:evil.test', msgId: 'x'.repeat(513) }, 400],
    ['delete', { to: ann, msgId: 'x'.repeat(513), roomId: own }, 400],
    ['invite', { userId: ann, by: 'eve:evil.test', room: { id: own, name: 'x'.repeat(2 ** 20) } }, 413],
    ['receipt', { to: ann, from: dan, msgIds: ['direct'], status: 'read' }, 403],
    ['invite', { userId: ann, room: { id: room } }, 403],
    ['edit', { to: ann, from: dan, msgId: 'direct', text: 'false' }, 403],
    ['edit', { to: ann, from: dan, msgId: 'direct', roomId: own, text: 'false' }, 200],
    ['send', { to: ann, from: ann, msgId: 'note', roomId: own, text: 'false' }, 403],
    ['edit', { to: ann, from: ann, msgId: 'note', roomId: own, text: 'false' }, 403],
    ['edit', { to: ann, from: 'eve:evil.test', msgId: 'post', text: 'false' }, 200],
    ['delete', { to: ann, msgId: 'direct' }, 403],
    ['delete', { to: ann, msgId: 'direct', roomId: own }, 403],
    ['delete', { to: ann, msgId: 'post', roomId: own }, 403],
    ['delete', { to: ann, msgId: 'mine', roomId: own }, 403],
    ['delete', { to: ann, msgId: 'journal', roomId: own }, 403],
    ['delete-request', { msgId: 'direct', from: dan }, 403],
    ['delete-request', { msgId: 'direct', from: 'eve:evil.test' }, 403],
    ['delete-request', { msgId: 'direct', requester: 'eve:evil.test' }, 403],
    ['conv-purge', { to: ann, from: dan, msgIds: ['direct'] }, 403],
    ['conv-purge', { to: ann, msgIds: ['note'] }, 403],
    ['conv-purge', { to: ann, from: ann, msgIds: ['note'] }, 403],
    ['dm-retention', { to: ann, from: dan, ttl: '' }, 403],
    ['dm-retention', { to: ann, from: 'eve:evil.test', ttl: 'constructor' }, 400],
    ['channel-evt', { to: ann, ev: { type: 'channel-post', roomId: room } }, 403],
    ['channel-evt', { to: ann, ev: account }, 200],
    ['channel-evt', { to: ann, ev: { type: 'message', roomId: own, seq: 2 ** 50 } }, 200],
    ['channel-evt', { to: ann, ev: { type: 'room-settings', roomId: own, room: { id: room } } }, 200],
    ['room-news', { events: [{ type: 'channel-post', roomId: room }], tell: { [ann]: [0] } }, 403],
    ['room-news', { events: [account], tell: { [ann]: [0, 0], [dan]: { 0: 0 } } }, 200],
    ['room-news', { events: account, tell: { [ann]: ['length'] } }, 403],
    ['no-such-route', {}, 404],
  ];
  for (const [route, body, status] of lies) {
    const reply = await evil.postSigned('home.test', route, body);
    assert.equal(reply.status, status, `${route} ${JSON.stringify(body).slice(0, 200)}`);
  }
  assert.equal(state(), before);
  assert.equal(home.frames.length, framesBefore);

  // Events of its own rooms are still taken, but without the queue number that it has chosen.
  const ev = { type: 'channel-post', roomId: own, post: {}, qid: 2 ** 50 };
  assert.equal((await evil.postSigned('home.test', 'channel-evt', { to: ann, ev })).status, 200);
  assert.deepEqual(home.frames.at(-1), { userId: ann, type: 'channel-post', roomId: own, post: {} });
  assert.equal(
    (await evil.postSigned('home.test', 'room-news', { events: [ev], tell: { [ann]: [0] } })).status,
    200,
  );
  assert.deepEqual(home.frames.at(-1), { userId: ann, type: 'channel-post', roomId: own, post: {} });
  const purge = { to: ann, from: 'eve:evil.test', msgIds: ['direct', 'post', 'lost'], mediaIds: [] };
  assert.equal((await evil.postSigned('home.test', 'conv-purge', purge)).status, 200);
  assert.deepEqual(home.frames.at(-1)?.msgIds, ['lost'], 'devices keep what the server keeps');
  assert.equal(home.heldBy(ann).length, 4);

  const subscribers = Array.from({ length: 50_000 }, (_, n) => `reader${n}:evil.test`);
  const room50 = { id: own, name: 'Popular', subscribers };
  assert.equal(
    (await evil.postSigned('home.test', 'invite', { userId: ann, by: 'eve:evil.test', room: room50 })).status,
    200,
  );
  const [card] = drainOne(home.store, 'invite', ann);
  assert.deepEqual([card?.name, card?.subscribers], ['Popular', []], 'a card goes without long lists');

  // A message that comes early under the id of another room's post doesn't take the post's place.
  const post = { to: ann, from: 'x:far.test', msgId: 'late' };
  assert.equal((await evil.postSigned('home.test', 'send', { ...post, roomId: own })).status, 200);
  await home.deliverLocal({ ...post, roomId: room });
  assert.deepEqual(home.heldBy(ann).at(-1)?.roomId, room);
});

test('a peer that tells one event ten thousand times in a request keeps nobody waiting', async (t) => {
  const { home, peer: evil, ann } = await twoServers(t, 'evil.test');
  const events = [{ type: 'channel-post', roomId: '!room:evil.test', post: {} }];
  const told = evil.postSigned('home.test', 'room-news', { events, tell: { [ann]: Array(10_000).fill(0) } });
  let answered = false;
  void told.finally(() => {
    answered = true;
  });
  let turns = 0;
  for (; !answered; turns++) await nextTurn();
  assert.equal(home.frames.length, 10_000);
  assert.ok(turns > 100, `${turns} turns of the event loop for everybody else`);
});

test('files of posts that are gone are taken away once, however many people hear of it', async (t) => {
  const { home, peer, ann } = await twoServers(t);
  const remove = t.mock.method(home.storage, 'removeOfMessage');
  const events = [{ type: 'room-pruned', roomId: '!room:peer.test', msgIds: ['a', 'b'] }];
  const tell = { [ann]: [0], [home.user('dan')]: [0] };
  assert.equal((await peer.postSigned('home.test', 'room-news', { events, tell })).status, 200);
  assert.equal(home.frames.length, 2);
  assert.deepEqual(
    remove.mock.calls.map(({ arguments: [, msgId] }) => msgId),
    ['a', 'b'],
  );
});

test('silent homeservers of one domain keep no device from what was written elsewhere', async (t) => {
  const { network, home, peer, ann, bob } = await twoServers(t);
  const silent = Array.from({ length: 100 }, (_, n) => `${n}.evil.test`);
  const nobody = await serve(t, () => {});
  for (const domain of silent) network.resolver[domain] = nobody;
  const { id } = await home.rooms.createRoom(ann, { type: 'group', gk: true });
  await home.rooms.roomOp('invite', ann, { roomId: id, userId: bob });
  const roomIds = [...silent.map((domain) => `!r:${domain}`), id];
  const began = performance.now();
  assert.deepEqual(Object.keys((await peer.rooms.roomMarks(bob, { roomIds })).rooms), [id]);
  assert.ok(
    performance.now() - began < 4000,
    'an app that asks for no rooms elsewhere waits a second at most',
  );
});

test('no answer of a peer signs our clients out', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test');
  let status = 0;
  network.resolver['evil.test'] = await serve(t, (_request, response) => {
    response.writeHead(status).end('{"error":"Нужен токен"}');
  });
  for (const [answer, passed] of [
    [401, undefined],
    [999, undefined],
    [403, 403],
  ]) {
    status = Number(answer);
    const asked = await home.askHome('eve:evil.test', 'devices', { timeoutMs: 1000 });
    const posted = await home.federationAsk('evil.test', `${FED}legacy-respond`, {}, 1000);
    assert.deepEqual([asked?.status, posted?.status], [passed, passed]);
  }
});

test('notices for a user who does not exist are answered as ever, and leave nothing behind', async (t) => {
  const { home, peer, ann } = await twoServers(t);
  const eve = 'eve:peer.test';
  const nobody = 'nobody:home.test';
  const rows = () =>
    ['queues', 'purged', 'purge_marks', 'dm_retention'].map((table) =>
      Number(home.store._once(`SELECT count(*) AS n FROM ${table}`).get()?.n),
    );

  const notices: [route: string, body: object][] = [
    ['invite', { userId: nobody, room: { id: '!r:peer.test' } }],
    ['delete', { to: nobody, msgId: 'm', roomId: '!r:peer.test' }],
    ['conv-purge', { to: nobody, from: eve, msgIds: ['m'] }],
    ['dm-retention', { to: nobody, from: eve, ttl: '1d' }],
    [
      'channel-evt',
      { to: nobody, durable: true, ev: { type: 'channel-keyreq', roomId: '!r:peer.test', from: eve } },
    ],
  ];
  for (const [route, body] of notices) {
    assert.deepEqual((await peer.postSigned('home.test', route, body)).body, { ok: true }, route);
  }
  await home.routeReceipt({ to: nobody, from: ann, msgIds: ['m'], status: 'read' });
  await home.routeInvite(nobody, { id: '!r:home.test' });
  await home.routeDeletion(nobody, { msgId: 'm', roomId: null, peer: ann });
  await home.routeConvPurge(nobody, ann, ['m'], []);
  await home.routeDmRetention(nobody, ann, { ttl: '1d', at: START });
  assert.deepEqual(rows(), [0, 0, 0, 0]);
});

test('who is blocked gets nobody into his group, and a friend does', async (t) => {
  const { home, peer: evil, ann } = await twoServers(t, 'evil.test');
  const dan = home.user('dan');
  const eve = evil.user('eve');
  home.store.addPeer(ann, dan);
  const invited = async (by: string) => {
    const room = { id: '!room:evil.test', owner: eve, members: [eve, ann, dan] };
    await evil.postSigned('home.test', 'invite', { userId: ann, by, room });
    return drainOne(home.store, 'invite', ann).length;
  };
  for (const groups of ['all', 'contacts'] as const) {
    home.store.putPrivacy(ann, { groups, blocked: [eve] });
    for (const by of [eve, 'invented:evil.test']) assert.equal(await invited(by), 0, `${groups} ${by}`);
  }

  const room = evil.store.createRoom(
    makeRoom({ type: 'group', creator: eve, domain: 'evil.test', gk: true, now: START }),
  );
  evil.store.saveRoom({ ...room, members: [eve, dan] });
  const answered = Promise.withResolvers<void>();
  const { roomOp } = evil.rooms;
  evil.rooms.roomOp = async (op, ...deed) => {
    const result = await roomOp(op, ...deed);
    if (op === 'leave') await answered.promise;
    return result;
  };
  await evil.rooms.clientRoomOp('invite', eve, { roomId: room.id, userId: ann });
  const members = () => evil.store.getRoom(room.id)?.members;
  await until(() => members()?.length === 2);
  assert.deepEqual(members(), [eve, dan], 'an invitation that is not wanted makes no member');
  await home.rooms.clientRoomOp('invite', dan, { roomId: room.id, userId: ann });
  const isInvited = () => queuedFor(home.store, 'invite', ann).length === 1;
  await until(isInvited);
  answered.resolve();
  await home.rooms.clientRoomOp('leave', ann, { roomId: '!none:evil.test' });
  assert.ok(isInvited(), 'also when the answer to her leaving comes later');
});

test('strangers’ domains never stand before those that users write to', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test');
  const honest = await startHomeserver(t, network, 'honest.test');
  const bob = honest.user('bob');
  for (const name of ['ann', 'dan']) {
    await home.deliverLocal({ from: 'x:home.test', to: home.user(name), msgId: name });
    assert.equal((await home.deliver({ from: `${name}:home.test`, to: bob, msgId: name })).delivered, true);
  }
  const evil = await startHomeserver(t, network, '000.evil.test', {
    domains: ['000.evil.test', '001.evil.test'],
  });
  const letter = { from: 'eve:000.evil.test', to: 'ann:home.test', msgId: 'evil' };
  const signed = evil.signFed('home.test', `${FED}send`, letter, letter.from);
  assert.equal((await evil.post('home.test', 'send', { ...signed, msgId: 'other' })).status, 403);
  assert.deepEqual(home.store.closestDomains('home.test', 9), ['honest.test'], 'nobody has proved anything');
  assert.equal((await evil.post('home.test', 'send', signed)).status, 200);
  assert.deepEqual(home.store.closestDomains('home.test', 1), ['honest.test']);
  assert.equal(home.store._meta('fedkey:000.evil.test'), evil.identity.edPubHex);
});

test('one homeserver, one user or one network full of new users leaves the disk to the others', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', { freeDisk: 4_000_000 });
  const evil = await startHomeserver(t, network, 'evil.test');
  const honest = await startHomeserver(t, network, 'honest.test');
  const [ann, eve, bob] = ['ann', 'eve', 'bob'].map((name) => home.user(name)) as [string, string, string];
  const letter = (from: string, size = 100_000) => ({
    to: ann,
    from,
    msgId: crypto.randomUUID(),
    ct: 'x'.repeat(size),
  });
  const bring = async (peer: typeof evil, name = 'x') =>
    (await peer.postSigned('home.test', 'send', letter(`${name}:${peer.domain}`))).status;
  const write = (userId: string, size?: number) =>
    home.messages.send(userId, letter(userId, size)).then(
      () => 200,
      ({ status }) => status,
    );
  async function until503(step: () => Promise<number>): Promise<number> {
    for (let n = 0; ; n++) if ((await step()) === 503) return n;
  }
  assert.equal(await until503(() => bring(evil)), 18, 'of the 20 that are for all homeservers');
  assert.equal(await bring(evil, 'bot'), 503);
  assert.equal(await bring(honest), 200);
  assert.equal(await until503(() => write(eve)), 6);
  assert.equal(await write(bob), 200);
  await assert.rejects(home.deliver(letter(eve)), { status: 503 });
  const chat = { peer: ann, msgIds: ['m'], mediaIds: ['film'], everyone: true };
  const { forgetScheduled } = home.store;
  home.store.forgetScheduled = (...chats) => {
    assert.equal(home.removedMedia[0], 'film', 'the database may need the room of the files');
    forgetScheduled(...chats);
  };
  assert.equal(
    fieldsOf(await home.messages.eraseChat(eve, chat)).removed,
    0,
    'who makes room is not refused',
  );
  assert.equal(await home.messages.archive.forget(eve, ann, ['m']), 1);
  assert.equal((await home.deliver(letter(eve), true)).delivered, true, 'left here earlier, to go out now');

  const twins = ['one', 'two'].map((name) => home.user(name));
  for (const twin of twins) home.store._updateAccount(twin, { network: home.store.networkName('192.0.2.1') });
  const [one = 0, two = 0] = [
    await until503(() => write(twins[0] ?? '', 10_000)),
    await until503(() => write(twins[1] ?? '', 10_000)),
  ];
  assert.ok(one > 5 * two && two >= 1, `${one} and ${two}`);
  network.clock.now += 86_400_001;
  assert.equal(await bring(evil), 200);

  const long = 'm'.repeat(600_000);
  for (const [name, note] of [
    ['what never came', () => home.messages.deleteMessage(eve, { msgId: long, peer: ann, roomId: '' })],
    [
      'whom nobody knows',
      () => home.messages.setChatRetention(bob, { peer: `${long}:home.test`, ttl: '1d' }),
    ],
  ] as const) {
    const status = () =>
      note().then(
        () => 200,
        (error) => error.status,
      );
    assert.ok((await until503(status)) > 1, `${name} is noted as well`);
  }
});

test('long receipts, invitations and purges count towards the room on the disk', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', { freeDisk: 4_000_000 });
  const ann = home.user('ann');
  const ids = Array.from({ length: 1000 }, (_, n) => `${n}`.padEnd(200, 'x'));
  for (const [name, body] of [
    ['receipt', { to: ann, msgIds: ids, status: 'read' }],
    ['invite', { userId: ann, room: { members: ids } }],
    ['conv-purge', { to: ann, msgIds: [], mediaIds: ids }],
    ['delete', { to: ann, msgId: 'never-came', mediaIds: ids }],
  ] as const) {
    const evil = await startHomeserver(t, network, `${name}.test`);
    const from = `eve:${evil.domain}`;
    const room = { ...('room' in body && body.room), id: `!r:${evil.domain}` };
    const send = () => evil.postSigned('home.test', name, { ...body, from, by: from, room });
    const answers = [];
    for (let n = 0; n < 30; n++) answers.push((await send()).status);
    assert.deepEqual([answers[0], answers.at(-1)], [200, 503], name);
  }
});

test('lists of kept messages count towards the room on the disk, and hold up no event', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', { freeDisk: 4_000_000 });
  const evil = await startHomeserver(t, network, 'evil.test');
  const ann = home.user('ann');
  const kept = Array.from({ length: 1000 }, (_, n) => ({ msgId: `${n}`.padEnd(200, 'x') }));
  const noted: number[] = [];
  for (let n = 0; n < 12; n++) {
    const id = `!room${n}:evil.test`;
    home.store.setAwayPlace(ann, id, 'in');
    const room = { id, type: 'group', owner: 'eve:evil.test', retention: '1d', keep: kept };
    const ev = { type: 'room-settings', roomId: id, room };
    assert.equal((await evil.postSigned('home.test', 'channel-evt', { to: ann, ev })).status, 200);
    noted.push(home.store.awayPeriod(id).kept.length);
  }
  assert.deepEqual([noted[0], noted.at(-1)], [1000, 0]);
});

test('what a homeserver or a user writes into a room here counts towards the room on the disk', async (t) => {
  const home = await startHomeserver(t, createNetwork(), 'home.test', { freeDisk: 4_000_000 });
  const [ann, eve, twin] = [home.user('ann'), 'eve:evil.test', 'twin:evil.test'];
  const made = makeRoom({ type: 'group', creator: ann, domain: 'home.test', gk: true, now: START });
  const { id: roomId } = home.store.createRoom({ ...made, members: [ann, eve, twin], comments: true });
  async function write(op: string, userId: string, msgId: string, ct = 'x'.repeat(1_800_000)) {
    const sealed = { epoch: 1, ct, nonce: 'n' };
    return (await home.rooms.roomOp(op, userId, { roomId, thread: 'post', msgId, ...sealed })).status;
  }
  assert.equal(await write('channel-post', eve, 'post'), 200);
  assert.equal(await write('comment-post', twin, 'comment'), 503, 'its share is that of the homeserver');
  assert.equal(await write('comment-post', ann, 'comment'), 200);
  assert.equal(await write('channel-post', ann, 'more', 'short'), 503);
  const grants = [{ userId: eve, epoch: 1, wrapped: 'key' }];
  const granted = await home.rooms.roomOp('channel-grant', ann, { roomId, grants });
  assert.deepEqual(granted, { status: 200, data: { ok: true, stored: 1 } }, 'else nobody could read');
  assert.equal(await write('comment-delete', ann, 'comment'), 200);
});

test('whatever a user leaves in the database counts towards his part of the disk', async (t) => {
  const home = await startHomeserver(t, createNetwork(), 'home.test', { freeDisk: 40_000_000 });
  const ids = Array.from({ length: 4000 }, (_, n) => `${n}`.padEnd(120, 'x'));
  const data = 'x'.repeat(500_000);
  const grants = ids
    .slice(0, 100)
    .map((id) => ({ userId: `${id}:x.test`, epoch: 1, wrapped: id.repeat(40) }));
  const deeds: Record<string, (userId: string) => Promise<unknown>> = {
    erase: (userId) => home.messages.eraseChat(userId, { peer: 'x:y.test', msgIds: ids, everyone: false }),
    forget: (userId) => home.messages.archive.forget(userId, 'chat', ids),
    picture: async (userId) => {
      const { id: roomId } = await home.rooms.createRoom(userId, { type: 'group' });
      return home.rooms.roomOp('profile', userId, { roomId, avatar: { mime: 'image/png', data } });
    },
    keys: async (userId) => {
      const { id: roomId } = await home.rooms.createRoom(userId, { type: 'channel' });
      return home.rooms.roomOp('channel-grant', userId, { roomId, grants });
    },
  };
  for (const [name, deed] of Object.entries(deeds)) {
    const user = home.user(name);
    const statusOf = (): Promise<unknown> =>
      deed(user).then(
        (answer) => fieldsOf(answer).status ?? 200,
        ({ status }) => status,
      );
    const statuses = [];
    for (let n = 0; n < 20; n++) statuses.push(await statusOf());
    assert.deepEqual([statuses[0], statuses.at(-1)], [200, 503], name);
  }
});

test('a request for the keys of a room with an endless name waits for nobody', async (t) => {
  const { home, peer: evil, ann } = await twoServers(t, 'evil.test');
  const ask = async (name: string) => {
    const ev = { type: 'channel-keyreq', roomId: `!${name}:evil.test`, from: 'x:one.test' };
    await evil.postSigned('home.test', 'channel-evt', { to: ann, durable: true, ev });
    return home.store.drainQueues(ann, null, { advance: false }).keyReq.length;
  };
  assert.deepEqual([await ask('room'), await ask('long'.repeat(100_000))], [1, 1]);
});
