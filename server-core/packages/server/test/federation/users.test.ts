import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { serve } from '../../../../../tests/ports.ts';
import { makeRoom } from '../../src/rooms/index.ts';
import { createNetwork, START, startHomeserver, until } from './homeserver.ts';

const DAY = 86_400_000;
const CHAT = '!chat:home.test';

async function twoServers(t: TestContext) {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', {
    domains: ['home.test', 'second.test'],
    rooms: {
      mayTakeAway: (_room, _msgId, author, user) => user === author || user === 'mod:peer.test',
      unpinDeleted() {},
    },
  });
  const peer = await startHomeserver(t, network, 'peer.test');
  return { ...network, home, peer, ann: home.user('ann', 'second.test'), bob: peer.user('bob') };
}

test('between users of two servers, a second domain among them, everything arrives in both directions', async (t) => {
  const { clock, home, peer, ann, bob } = await twoServers(t);
  for (const [here, there, from, to] of [
    [home, peer, ann, bob],
    [peer, home, bob, ann],
  ] as const) {
    const message = { from, to, msgId: `from ${from}`, text: 'first' };
    assert.equal((await here.deliver(message)).delivered, true);
    await here.deliver(message);
    assert.deepEqual(there.heldBy(to), [message], 'once');
    await until(() => here.framesOf(from, 'receipt').length);
    assert.deepEqual(
      here.framesOf(from, 'receipt').map(({ status, msgIds }) => [status, msgIds]),
      [['server', [message.msgId]]],
    );

    await there.routeReceipt({
      from: to,
      to: from,
      msgIds: [message.msgId],
      status: 'read',
      dev: 'd'.repeat(65),
    });
    await until(() => here.framesOf(from, 'receipt').length > 1);
    const [, read] = here.framesOf(from, 'receipt');
    assert.deepEqual([read?.status, read?.at, read?.dev], ['read', clock.now, undefined]);

    await here.deliverEdit({ ...message, text: 'second', edit: true });
    assert.deepEqual(
      there.heldBy(to).map((held) => held?.text),
      ['second'],
    );

    await here.routeDmRetention(to, from, { ttl: '1d', at: clock.now });
    assert.equal(there.store.dmRetention(to, from)?.ttl, '1d');

    await here.routeMediaPurge(to, from, ['blob']);
    assert.deepEqual(there.removedMedia, ['blob']);

    const { thinConversation } = there.store;
    there.store.thinConversation = (...chat) => {
      assert.equal(there.removedMedia.at(-1), 'film', 'the database may need the room of the files');
      return thinConversation(...chat);
    };
    await here.routeConvPurge(to, from, [message.msgId], ['film']);
    assert.deepEqual(there.heldBy(to), []);
    assert.equal(there.framesOf(to, 'conv-purge').length, 1);
  }
});

test('a message deleted on one side goes on the other, and its author is told', async (t) => {
  const { home, peer, ann, bob } = await twoServers(t);
  const own = { from: ann, to: ann, msgId: 'm', kind: 'selfsync', sp: bob };
  await home.deliverLocal(own);
  await home.deliver({ from: ann, to: bob, msgId: 'm' });
  assert.deepEqual(peer.performDelete('m', 'third:peer.test'), { ok: false, code: 403 });
  assert.deepEqual(peer.performDelete('m', bob), { ok: true, affected: 2 });
  assert.deepEqual(peer.performDelete('m', bob), { ok: true, gone: true });
  await until(() => home.framesOf(ann, 'delete').length);
  assert.equal(peer.framesOf(bob, 'delete').length, 1);
  assert.ok(home.store.isPurged(ann, 'm', bob));

  // The recipient's homeserver has deleted its copy earlier than the author's.
  await home.deliverLocal({ ...own, msgId: 'old' });
  assert.deepEqual(home.performDelete('old', 'third:peer.test'), { ok: false, code: 403 });
  assert.equal(home.performDelete('old', bob).ok, true);
  assert.deepEqual(home.heldBy(ann), []);
});

test('a group’s only member here deletes his message for those elsewhere, and nobody else’s', async (t) => {
  const { home, peer, ann, bob } = await twoServers(t);
  const group = makeRoom({ type: 'group', creator: ann, domain: 'home.test', now: START });
  home.store.saveRoom({ ...group, id: CHAT, members: [ann, bob] });
  await home.deliver({ from: ann, to: bob, msgId: 'hers', roomId: CHAT });
  await peer.deliverLocal({ from: 'cid:home.test', to: bob, msgId: 'his', roomId: CHAT }, true);
  for (const msgId of ['his', 'hers']) {
    await home.deliverLocal({ from: ann, to: ann, msgId, kind: 'selfsync' });
    assert.equal(home.performDelete(msgId, ann, CHAT).ok, true);
  }
  await until(() => peer.framesOf(bob, 'delete').length);
  assert.deepEqual(peer.idsHeldBy(bob), ['his']);
});

test('a deletion of which the disk refuses to keep a notice deletes nothing', async (t) => {
  const { home, ann } = await twoServers(t);
  const message = { from: ann, to: home.user('dan'), msgId: 'm' };
  await home.deliverLocal(message);
  const { mock } = t.mock.method(home.store, 'pushDeletion', () => {
    throw new Error('the disk is full');
  });
  assert.throws(() => home.performDelete('m', ann), /disk/);
  assert.deepEqual(home.heldBy(message.to), [message]);
  mock.restore();
  assert.deepEqual(home.performDelete('m', ann), { ok: true, affected: 2 });
});

test('a room post goes by its author or a moderator, with no copy of another message', async (t) => {
  const { home, ann } = await twoServers(t);
  const dan = home.user('dan');
  await home.deliverLocal({ from: 'x:far.test', to: ann, msgId: 'm', roomId: CHAT });
  await home.deliverLocal({ from: 'thief:far.test', to: dan, msgId: 'm' });
  assert.deepEqual(home.performDelete('m', 'third:peer.test'), { ok: false, code: 403 });
  assert.equal(home.performDelete('m', 'mod:peer.test').ok, true);
  assert.deepEqual([home.heldBy(ann).length, home.heldBy(dan).length], [0, 1]);
});

test('an author rules over a message although a stranger’s with its id came first', async (t) => {
  const { home, ann } = await twoServers(t);
  const [dan, late] = [home.user('dan'), home.user('late')];
  const post = { from: 'x:far.test', to: ann, msgId: 'm', roomId: CHAT };
  await home.deliverLocal({ from: 'thief:far.test', to: dan, msgId: 'm' });
  await home.deliverLocal(post);
  assert.equal(home.editLocal({ ...post, from: 'other:far.test', to: late }), false);
  assert.equal(home.editLocal({ ...post, to: late }), true);
  assert.deepEqual(home.performDelete('m', post.from), { ok: true, affected: 3 });
  assert.deepEqual(
    [ann, late, dan].map((user) => home.heldBy(user).length),
    [0, 0, 1],
  );
});

test('deleting a message of one’s own takes no earlier one with the same id off anybody’s devices', async (t) => {
  const { home, ann } = await twoServers(t);
  const post = { from: 'x:far.test', to: ann, msgId: 'm', roomId: CHAT };
  await home.deliverLocal(post);
  await home.deliverLocal({ from: 'thief:far.test', to: ann, msgId: 'm' });
  assert.equal(home.performDelete('m', 'thief:far.test').ok, true);
  assert.deepEqual([home.heldBy(ann), home.framesOf(ann, 'delete')], [[post], []]);
  assert.equal(home.editLocal({ ...post, text: 'second' }), true, 'and its author may still edit it');
});

test('an edit is taken only while and where its author may write', async (t) => {
  const { clock, home, ann } = await twoServers(t);
  const dan = home.user('dan');
  home.store.putPrivacy(ann, { blocked: ['blocked:home.test'] });
  await home.deliverLocal({ from: dan, to: ann, msgId: 'm', text: 'first' });
  await home.deliverLocal({ from: dan, to: dan, msgId: 'own', text: 'first' });
  home.store.markPurged(ann, ['purged']);
  const cases: [
    name: string,
    edit: { from: string; to: string; msgId: string },
    at: number,
    applied: boolean,
  ][] = [
    ['another author', { from: 'x:home.test', to: ann, msgId: 'm' }, START, false],
    ['the author', { from: dan, to: ann, msgId: 'm' }, START + 2 * DAY, true],
    ['the author, too late', { from: dan, to: ann, msgId: 'm' }, START + 2 * DAY + 1, false],
    ['the author in the own chat, much later', { from: dan, to: dan, msgId: 'own' }, START + 90 * DAY, true],
    ['somebody blocked, as a new message', { from: 'blocked:home.test', to: ann, msgId: 'n' }, START, false],
    ['a message that was erased', { from: dan, to: ann, msgId: 'purged' }, START, false],
    ['for nobody', { from: dan, to: 'nobody:home.test', msgId: 'm' }, START, false],
  ];
  for (const [name, edit, at, applied] of cases) {
    clock.now = at;
    assert.equal(home.editLocal(edit), applied, name);
    assert.deepEqual(await home.deliverEdit(edit), { delivered: true }, name);
  }
  assert.equal(home.heldBy(ann).length, 1);
});

test('a purge covers the newest messages and those that are late, and never the own copies of every chat', async (t) => {
  const { home, ann } = await twoServers(t);
  const dan = home.user('dan');
  await home.deliverLocal({ from: ann, to: ann, msgId: 'own' });
  await home.deliverLocal({ from: dan, to: ann, msgId: 'last' });
  const schedule = (id: string, at: number) =>
    home.store.putScheduled({ id, userId: ann, peer: dan, at, envelopes: [] });
  for (const at of [START, START + 1]) schedule(`due ${at - START}`, at);
  const head = home.store.historyHead(ann);
  assert.equal((await home.purgeLocal(ann, ann, ['own'], [])).removed, 0);
  assert.deepEqual(await home.purgeLocal(ann, dan, [], ['b']), {
    removed: 1,
    msgIds: ['last'],
    media: 1,
    seq: head,
    at: START,
  });
  assert.equal([...home.store.purgeMarks(ann)][0]?.seq, head);
  assert.equal(home.heldBy(ann).length, 1);
  const waiting = home.store.listScheduled(ann).map(({ id }) => id);
  assert.deepEqual(waiting, ['due 1'], 'a text that should have gone out before the chat was erased');
});

test('reads for other servers tell only about users of this one', async (t) => {
  const { home, peer, ann, bob } = await twoServers(t);
  const read = async (path: string) =>
    (await peer.federationGet('home.test', `/_tarvesk/federation/v1/${path}`, 1000))?.data;
  home.presence.markActive(ann, 'phone', true);
  assert.deepEqual(await read(`presence?userId=${ann}`), { userId: ann, online: true, lastSeen: START });
  assert.deepEqual(await read('presence?userId=x:far.test'), {
    userId: 'x:far.test',
    online: false,
    lastSeen: 0,
    unknown: true,
  });
  const ask = async (from: string) =>
    (await peer.federationAsk('home.test', '/_tarvesk/federation/v1/presence', { userId: ann, from }, 1000))
      ?.data;
  home.store.putPrivacy(ann, {
    blocked: [bob],
    mediaDeny: { photo: true },
    mediaAllow: [home.user('friend')],
  });
  assert.deepEqual(await ask(peer.user('cid')), { userId: ann, online: true, lastSeen: START });
  assert.deepEqual(await ask(bob), { userId: ann, online: false, lastSeen: 0, unknown: true });
  const batch = { userIds: [bob, ann, 7, ...Array(500).fill('x:far.test'), home.user('late')] };
  const answer = await peer.federationAsk('home.test', '/_tarvesk/federation/v1/presence-batch', batch, 1000);
  assert.deepEqual(answer?.data, { presence: { [ann]: { online: true } } });
  // A stranger who pretends to ask for a user of this server doesn't learn for whom there are exceptions.
  for (const from of ['', `&from=friend:home.test`]) {
    assert.deepEqual(await read(`media-policy?to=${ann}${from}`), {
      allow: { voice: true, photo: false, video: true, file: true },
    });
  }
  assert.deepEqual(await read(`media-policy?to=${bob}`), { error: 'не наш пользователь' });
  const gaps = await read(`delivery-gaps?to=${ann}&msgIds=${Array.from({ length: 600 }, (_, i) => `m${i}`)}`);
  assert.equal(Object.keys((gaps as { gaps: object }).gaps).length, 500);
});

test('receipts that come together travel together, and none is lost', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test');
  const far = await startHomeserver(t, network, 'far.test');
  const ann = home.user('ann');
  const bob = far.user('bob');
  const ids = Array.from({ length: 1200 }, (_, n) => `m${n}`);
  await Promise.all(
    ids.map((id) => home.routeReceipt({ to: bob, from: ann, msgIds: [id], status: 'received', at: START })),
  );
  const told = () => far.framesOf(bob, 'receipt').flatMap(({ msgIds }) => msgIds as string[]);
  // On a busy machine a receipt may count as written while it is still on its way.
  await until(() => told().length >= ids.length);
  assert.deepEqual(told().toSorted(), ids.toSorted());
  assert.ok(far.received.filter((line) => line.includes('/receipt')).length <= 10);
});

test('whoever sends receipts to thousands keeps none of another waiting', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test');
  const far = await startHomeserver(t, network, 'far.test');
  const [ann, eve, bob] = [home.user('ann'), home.user('eve'), far.user('bob')];
  const send = (from: string, to: string) =>
    home.routeReceipt({ to, from, msgIds: ['m'], status: 'read', at: START });
  const flood = Array.from({ length: 1000 }, (_, n) => send(eve, `${n}:far.test`));
  await send(ann, bob);
  await until(() => far.framesOf(bob, 'receipt').length > 0);
  assert.ok(far.received.length < 200);
  await Promise.all(flood);
});

test('of many notices for a silent server none waits in memory alone', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', { patienceMs: 30_000 });
  network.resolver['far.test'] = await serve(t, () => {});
  const [from, others] = [home.user('ann'), Array.from({ length: 12 }, (_, n) => `${n}:far.test`)];
  const started = performance.now();
  await Promise.all(others.map((to) => home.routeReceipt({ from, to, msgIds: ['m'], status: 'read' })));
  for (const to of others.slice(0, 2))
    await home.routeDeletion(to, { msgId: 'm', roomId: '!room:home.test' });
  assert.equal(home.store._p('SELECT count(*) AS n FROM outbox').get()?.n, 14);
  assert.ok(performance.now() - started < 20_000, 'sooner than one request is given up');
});
