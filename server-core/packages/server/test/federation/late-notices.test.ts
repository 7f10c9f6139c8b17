/** Notices may reach a homeserver late, and by several roads. They act on what stood when they were written. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Fields, ownCopyOfPost } from '@tarvesk/wire';
import { createNetwork, FED, startHomeserver, twoServers } from './homeserver.ts';

const HOUR = 3_600_000;

test('an edit that waited does not replace a newer one, and was made in time when it was written in time', async (t) => {
  const { clock, home, peer, ann, bob } = await twoServers(t);
  const message = { from: ann, to: bob, msgId: 'm' };
  const textsOfBob = () => peer.heldBy(bob).map((held) => held?.text);
  const edit = (text: string) => home.messages.edit(ann, 'm', [{ to: bob, text }]);
  await home.deliver({ ...message, text: 'first' });
  await peer.goDark();
  await edit('second');
  await peer.listen();
  clock.now += HOUR;
  await edit('third');
  await home.drainOutbox();
  assert.deepEqual(textsOfBob(), ['third']);
  assert.equal(peer.framesOf(bob, 'edit').length, 1);

  // The outbox has dropped this edit, but a copy of it may still arrive.
  await home.postSigned('peer.test', 'edit', { ...message, text: 'second', editedAt: clock.now - HOUR });
  assert.deepEqual(textsOfBob(), ['third']);
  const writtenAt = clock.now + HOUR;
  clock.now += 72 * HOUR;
  await home.postSigned('peer.test', 'edit', { ...message, text: 'too late' });
  await home.postSigned('peer.test', 'edit', { ...message, text: 'in time', editedAt: writtenAt });
  assert.deepEqual(textsOfBob(), ['in time']);
});

test('a purge that comes late erases nothing that was written after it', async (t) => {
  const { clock, home, peer, ann, bob } = await twoServers(t);
  await home.deliver({ from: ann, to: bob, msgId: 'before' });
  const head = peer.store.historyHead(bob);
  const writtenAt = clock.now;
  const packet = home.signFed('peer.test', `${FED}conv-purge`, { from: ann, to: bob, msgIds: [] });
  clock.now += HOUR;
  await home.deliver({ from: ann, to: bob, msgId: 'after' });
  await home.post('peer.test', 'conv-purge', packet, { 'x-tarvesk-dd': peer.ddSecret });
  assert.deepEqual(peer.idsHeldBy(bob), ['after']);
  const [told] = peer.framesOf(bob, 'conv-purge');
  assert.deepEqual([told?.seq, told?.at, [...peer.store.purgeMarks(bob)][0]?.seq], [head, writtenAt, head]);
});

test('erasing a chat takes the newest messages at the peer too, though the asking server’s clock is slow', async (t) => {
  const network = createNetwork();
  const peer = await startHomeserver(t, network, 'peer.test');
  const slow = { ...network, clock: { now: network.clock.now - 5 * 60_000 } };
  const home = await startHomeserver(t, slow, 'home.test');
  const [ann, bob] = [home.user('ann'), peer.user('bob')];
  await home.deliver({ from: ann, to: bob, msgId: 'newest' });
  await home.routeConvPurge(bob, ann, [], []);
  assert.deepEqual(peer.idsHeldBy(bob), []);
});

for (const place of ['here', 'elsewhere']) {
  test(`what is written while a long chat is erased stays with a peer who lives ${place}`, async (t) => {
    const { clock, home, peer, ann } = await twoServers(t);
    const server = place === 'here' ? home : peer;
    const dan = server.user('dan');
    await home.deliver({ from: ann, to: dan, msgId: 'before' });
    home.store._tx(() => {
      for (let n = 0; n < 1000; n++)
        home.store.appendHistory(ann, { envelope: { from: dan, to: ann, msgId: `${n}` } });
    });
    const erased = home.messages.eraseChat(ann, { peer: dan });
    clock.now += 100;
    await home.deliver({ from: ann, to: dan, msgId: 'after' });
    await erased;
    assert.deepEqual(server.idsHeldBy(dan), ['after']);
  });
}

test('a purge that waited for its server takes what waited with it, but nothing of a group or written since', async (t) => {
  const { clock, home, peer, ann, bob } = await twoServers(t);
  await home.deliver({ from: ann, to: bob, msgId: 'before' });
  await peer.goDark();
  await home.deliver({ from: ann, to: bob, msgId: 'waits' });
  await home.deliver({ from: ann, to: bob, msgId: 'to a group', roomId: '!room:home.test' });
  await home.routeConvPurge(bob, ann, [], []);
  clock.now += HOUR;
  await peer.deliverLocal({ from: bob, to: bob, kind: 'selfsync', sp: ann, msgId: 'answer' });
  clock.now += HOUR;
  await peer.listen();
  await home.drainOutbox();
  assert.deepEqual(peer.idsHeldBy(bob), ['answer', 'to a group']);
});

test('a deletion that overtakes its message stops it, in a room when its home has said so', async (t) => {
  const { network, home, peer, ann, bob } = await twoServers(t);
  const evil = await startHomeserver(t, network, 'evil.test');
  const roomId = '!room:home.test';
  for (const [server, msgId] of [
    [home, 'deleted'],
    [evil, 'wanted'],
  ] as const) {
    await server.postSigned('peer.test', 'delete', { to: bob, msgId, roomId });
    await peer.deliverLocal({ from: ann, to: bob, msgId, roomId }, true);
  }
  // Erasing a direct chat names ids, and a message in a room may have one of them.
  await home.routeConvPurge(bob, ann, ['listed'], []);
  await peer.deliverLocal({ from: ann, to: bob, msgId: 'listed', roomId }, true);
  assert.deepEqual(peer.idsHeldBy(bob), ['wanted', 'listed']);
});

test('a homeserver of an earlier release deletes for its users without naming them, and for nobody else', async (t) => {
  const { home, peer, ann, bob } = await twoServers(t);
  await home.deliver({ from: ann, to: bob, msgId: 'm' });
  for (const [msgId, from] of [
    ['m', 'cid:far.test'],
    ['n', 'cid:far.test'],
  ] as const)
    await peer.deliverLocal({ from, to: bob, msgId });
  const statuses = ['m', 'n'].map(
    async (msgId) => (await home.postSigned('peer.test', 'delete', { to: bob, msgId, roomId: null })).status,
  );
  assert.deepEqual(await Promise.all(statuses), [200, 403]);
  assert.deepEqual(
    peer.heldBy(bob).map((held) => `${held?.msgId} ${held?.from}`),
    ['m cid:far.test', 'n cid:far.test'],
  );
});

test('what its author deleted is not brought back by a copy that one of his devices still had to send', async (t) => {
  const { home, ann } = await twoServers(t);
  const dan = home.user('dan');
  const own = { from: ann, to: ann, kind: 'selfsync', sp: dan };
  await home.deliverLocal({ from: ann, to: dan, msgId: 'm' });
  await home.messages.deleteMessage(ann, { msgId: 'm', peer: dan, roomId: '' });
  await home.messages.deleteMessage(ann, { msgId: 'nowhere yet', peer: dan, roomId: '' });
  for (const msgId of ['m', 'nowhere yet']) {
    await home.deliverLocal({ ...own, msgId });
    await home.deliverLocal({ from: ann, to: dan, msgId, toDevice: 'd' });
  }
  assert.deepEqual([home.heldBy(ann), home.heldBy(dan)], [[], []]);
});

test('nobody deletes by its id what another has from a third person', async (t) => {
  const home = await startHomeserver(t, createNetwork(), 'home.test');
  const [ann, eve] = [home.user('ann'), home.user('eve')];
  const letter = { from: 'dan:far.test', to: ann, msgId: 'm', roomId: '!room:far.test' };
  await home.deliverLocal(letter, true);
  await home.messages.deleteMessage(eve, { msgId: 'm', peer: ann, roomId: '' });
  home.notices.editLocal({ ...letter, text: 'edited' }, { roomBound: true });
  assert.equal(home.heldBy(ann)[0]?.text, 'edited');
  await home.messages.deleteMessage(eve, { msgId: 'to come', peer: ann, roomId: '' });
  await home.deliverLocal({ from: 'dan:far.test', to: ann, msgId: 'to come' });
  assert.equal(home.heldBy(ann).length, 2, 'nor what has yet to come');
});

test('a message of a group that encrypts for each member is deleted on the servers of all', async (t) => {
  const { network, home, peer, ann, bob } = await twoServers(t);
  const far = await startHomeserver(t, network, 'far.test');
  const [owner, cid] = [home.user('owner'), far.user('cid')];
  const { id: roomId } = await home.rooms.createRoom(owner, { type: 'group' });
  for (const userId of [ann, bob, cid]) await home.rooms.roomOp('invite', owner, { roomId, userId });
  const held = () => [home.heldBy(owner), home.heldBy(ann), far.heldBy(cid)].map(({ length }) => length);

  const envelopes = [owner, ann, cid].map((to) => ({ to, msgId: 'm' }));
  assert.equal((await peer.rooms.clientRoomOp('send', bob, { roomId, envelopes })).status, 200);
  assert.deepEqual(held(), [1, 1, 1]);
  // A member who sends a message under the same id gets no right over the first one.
  await far.rooms.clientRoomOp('send', cid, { roomId, envelopes: [{ to: ann, msgId: 'm' }] });
  await far.messages.deleteMessage(cid, { msgId: 'm', peer: '', roomId });
  const own = [owner, cid].map((to) => ({ to, msgId: 'm' }));
  await home.rooms.clientRoomOp('send', ann, { roomId, envelopes: own });
  await home.messages.deleteMessage(ann, { msgId: 'm', peer: '', roomId });
  await home.postsSettled();
  assert.deepEqual(held(), [1, 1, 2], 'nobody elsewhere is told of an id');
  // Homeservers of earlier releases tell their users of it.
  far.notices.acceptDeletion(cid, { msgId: 'm', roomId, author: ann }, 'home.test');
  assert.deepEqual([held(), far.framesOf(cid, 'delete')], [[1, 1, 1], []]);
  await peer.messages.deleteMessage(bob, { msgId: 'm', peer: '', roomId });
  await home.rooms.eventsSettled();
  await home.postsSettled();
  assert.deepEqual(held(), [0, 0, 0]);
});

test('with a post of the journal goes the copy for the author’s own devices', async (t) => {
  const { home, ann } = await twoServers(t);
  const { id: roomId } = await home.rooms.createRoom(ann, { type: 'group', gk: true });
  const post = { roomId, msgId: 'm', epoch: 1, ct: 'ab', nonce: 'cd' };
  const copy = { from: ann, to: ann, kind: 'selfsync', msgId: ownCopyOfPost('m') };
  await home.rooms.roomOp('channel-post', ann, post);
  await home.deliverLocal(copy);
  await home.messages.deleteMessage(ann, { msgId: 'm', peer: '', roomId });
  await home.deliverLocal(copy);
  assert.deepEqual(home.heldBy(ann), []);
});

test('a moderator deletes a post although a direct message bears its id', async (t) => {
  const { home, ann } = await twoServers(t);
  const owner = home.user('owner');
  const { id: roomId } = await home.rooms.createRoom(owner, { type: 'group', gk: true });
  await home.rooms.roomOp('invite', owner, { roomId, userId: ann });
  const sealed = { epoch: 1, ct: 'ab', nonce: 'cd' };
  assert.equal((await home.rooms.roomOp('channel-post', ann, { roomId, msgId: 'm', ...sealed })).status, 200);
  await home.deliverLocal({ from: ann, to: home.user('dan'), msgId: 'm' });
  await home.messages.deleteMessage(owner, { msgId: 'm', peer: '', roomId });
  assert.equal(home.store.getChannelPost(roomId, 'm'), null);
});

test('what waited of a room’s journal arrives as it stands now, or not at all', async (t) => {
  const { home, peer, bob } = await twoServers(t);
  const owner = home.user('owner');
  const { id: roomId } = await home.rooms.createRoom(owner, { type: 'group', gk: true });
  await home.rooms.roomOp('invite', owner, { roomId, userId: bob });
  await peer.goDark();
  const run = (op: string, msgId: string, ct = 'aa') =>
    home.rooms.roomOp(op, owner, { roomId, msgId, epoch: 1, ct, nonce: 'cd' });
  for (const msgId of ['kept', 'deleted']) await run('channel-post', msgId);
  await run('channel-edit', 'kept', 'bb');
  await run('channel-delete', 'deleted');
  for (const emoji of ['🔥', '👍']) {
    await home.rooms.roomOp('channel-react', owner, { roomId, msgId: 'kept', emoji });
    await home.rooms.eventsSettled();
  }
  await home.rooms.eventsSettled();
  await home.postsSettled();
  await peer.listen();
  await home.drainOutbox();
  const posts = peer.frames.flatMap(({ post }) => (post ? [post as Fields] : []));
  assert.deepEqual(new Set(posts.map(({ msgId, ct }) => `${msgId} ${ct}`)), new Set(['kept bb']));
  const reactions = peer.framesOf(bob, 'channel-reaction').map(({ counts }) => JSON.stringify(counts));
  assert.deepEqual(new Set(reactions), new Set([JSON.stringify({ '🔥': 1, '👍': 1 })]));
});

test('what waits for the members of a silent server takes little room, and arrives whole', async (t) => {
  const { home, peer, bob } = await twoServers(t);
  const owner = home.user('owner');
  const { id: roomId } = await home.rooms.createRoom(owner, { type: 'group', gk: true });
  const large = 'a'.repeat(100_000);
  const run = (op: string, params: object) => home.rooms.roomOp(op, owner, { roomId, ...params });
  const sealed = { epoch: 1, ct: large, nonce: 'cd' };
  await run('settings', { settings: { comments: true } });
  await run('channel-post', { msgId: 'early', ...sealed });
  await home.rooms.roomOp('profile', owner, { roomId, avatar: { mime: 'image/png', data: large } });
  await peer.goDark();
  await run('invite', { userId: bob });
  await run('channel-post', { msgId: 'post', ...sealed });
  await run('comment-post', { thread: 'post', msgId: 'comment', ...sealed });
  await home.rooms.eventsSettled();
  await home.postsSettled();
  const waiting = home.store._p('SELECT count(*) AS items, sum(size) AS size FROM outbox').get();
  assert.equal(waiting?.items, 3);
  assert.ok(Number(waiting?.size) < 5000, `${waiting?.size} bytes`);
  await peer.listen();
  await home.drainOutbox();
  const [invited] = peer.framesOf(bob, 'invited').map(({ room }) => room as Fields);
  assert.deepEqual([(invited?.avatar as Fields)?.data, invited?.headR], [large, 1]);
  for (const type of ['channel-post', 'channel-comment'])
    assert.equal((peer.framesOf(bob, type)[0]?.post as Fields)?.ct, large, type);
});

test('an invitation that waited brings nobody into a room that he has been removed from', async (t) => {
  const { home, peer, bob } = await twoServers(t);
  const [owner, cid] = [home.user('owner'), peer.user('cid')];
  const { id: roomId } = await home.rooms.createRoom(owner, { type: 'group' });
  await peer.goDark();
  const run = (op: string, userId: string) => home.rooms.roomOp(op, owner, { roomId, userId });
  for (const userId of [bob, cid]) await run('invite', userId);
  for (const userId of [bob, cid]) await run('kick', userId);
  assert.equal((await home.rooms.roomOp('join', bob, { roomId })).status, 403);
  await run('invite', cid);
  await home.rooms.eventsSettled();
  await home.postsSettled();
  await peer.listen();
  await home.drainOutbox();
  const told = (userId: string, type: string) => peer.framesOf(userId, type).length;
  assert.equal(told(bob, 'invited'), 0);
  assert.deepEqual([told(cid, 'invited') > 0, told(cid, 'kicked')], [true, 0]);
});

test('all devices hear of a removal that one of them has found out before', async (t) => {
  const { home, peer, bob } = await twoServers(t);
  const owner = home.user('owner');
  const { id: roomId } = await home.rooms.createRoom(owner, { type: 'group' });
  await home.rooms.roomOp('invite', owner, { roomId, userId: bob });
  await home.rooms.eventsSettled();
  await peer.goDark();
  await home.rooms.roomOp('kick', owner, { roomId, userId: bob });
  await home.rooms.eventsSettled();
  await peer.listen();
  assert.deepEqual((await peer.rooms.roomMarks(bob, { all: true })).rooms, {});
  await home.drainOutbox();
  assert.equal(peer.framesOf(bob, 'kicked').length, 1);
});

test('of a room’s events that lay on nodes only those arrive which nothing newer has overtaken', async (t) => {
  const { clock, home, peer, bob } = await twoServers(t);
  const roomId = '!room:home.test';
  const event = (type: string, name: string) => ({ type, roomId, room: { id: roomId, name } });
  const packed = (type: string, name: string) => {
    clock.now += 1000;
    return home.signFed('peer.test', `${FED}channel-evt`, { to: bob, ev: event(type, name) });
  };
  const unpack = (packet: object) =>
    home.post('peer.test', 'channel-evt', packet, { 'x-tarvesk-dd': peer.ddSecret });
  const [kicked, old] = [packed('kicked', ''), packed('room-settings', 'old')];
  clock.now += 1000;
  await home.postSigned('peer.test', 'channel-evt', { to: bob, ev: event('room-settings', 'new') });
  const newest = packed('room-settings', 'newest');
  for (const packet of [kicked, old, newest]) assert.equal((await unpack(packet)).status, 200);
  const names = peer.frames.map(({ type, room }) => `${type} ${(room as Fields).name}`);
  assert.deepEqual(names, ['room-settings new', 'room-settings newest']);
});

test('what still waits for a chat that its recipient erases does not come into it afterwards', async (t) => {
  const { clock, home, peer, ann, bob } = await twoServers(t);
  await peer.deliver({ from: bob, to: ann, msgId: 'first' });
  await peer.goDark();
  await home.deliver({ from: ann, to: bob, msgId: 'before' });
  clock.now += HOUR;
  await peer.routeConvPurge(ann, bob, [], []);
  clock.now += HOUR;
  await home.deliver({ from: ann, to: bob, msgId: 'after' });
  await peer.listen();
  await home.drainOutbox();
  assert.deepEqual(peer.idsHeldBy(bob), ['after']);
});
