import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { turnOf } from '@tarvesk/service/shared-loop';
import { cpuMs, PATIENCE_MS } from '../../../../../tests/patience.ts';
import { serve } from '../../../../../tests/ports.ts';
import { noteTime } from '../../src/store/index.ts';
import { outboxOf } from '../store/reading.ts';
import {
  createNetwork,
  FED,
  type Homeserver,
  START,
  startHomeserver,
  twoServers,
  until,
} from './homeserver.ts';

const DAY = 86_400_000;
const letter = (msgId: string, to = 'bob:peer.test') => ({ from: 'ann:home.test', to, msgId });

const fates = (home: Homeserver) =>
  home.framesOf('ann:home.test', 'dlv').map(({ state, code, msgIds }) => [state, code, String(msgIds)]);

test('what waits survives a restart and a move of the other server, and arrives once, signed anew', async (t) => {
  const { clock, resolver, home, peer, bob } = await twoServers(t);
  await peer.goDark();
  const results = await Promise.all(['1', '2', '3'].map((id) => home.deliver(letter(id))));
  assert.deepEqual(results, Array(3).fill({ delivered: false, queued: true }));
  assert.ok(home.store.isPeer('ann:home.test', bob), 'by whatever road it arrives, he may answer at length');
  const eve = peer.user('eve');
  await home.routeConvPurge(eve, 'ann:home.test', ['x'], []);

  const { folder } = home;
  await home.stop();
  clock.now += 11 * 60_000;
  const again = await startHomeserver(t, { clock, resolver }, 'home.test', { folder });
  again.user('ann');
  await peer.listen();
  await Promise.all([again.drainOutbox(), again.drainOutbox()]);
  assert.deepEqual(peer.idsHeldBy(bob), ['1', '2', '3']);
  assert.equal(peer.framesOf(eve, 'conv-purge').length, 1);
  assert.equal(peer.received.filter((line) => line === `POST ${FED}send`).length, 3);
  assert.deepEqual(outboxOf(again.store), []);
});

test('what is written after a chat was erased does not overtake the news of it', async (t) => {
  const { home, peer, ann, bob } = await twoServers(t);
  await home.deliver(letter('old'));
  await peer.goDark();
  await home.routeConvPurge(bob, ann, [], []);
  await peer.listen();
  assert.deepEqual(await home.deliver(letter('new')), { delivered: false, queued: true });
  assert.equal((await home.deliverEdit({ ...letter('new'), edit: true })).queued, true);
  assert.equal((await home.deliver(letter('other', 'eve:peer.test'))).queued, false);
  await home.drainOutbox();
  assert.deepEqual(
    peer.heldBy(bob).map((envelope) => envelope?.msgId),
    ['new'],
  );
  assert.equal((await home.deliver(letter('next'))).delivered, true);
});

test('a deletion that overtakes its message keeps it away', async (t) => {
  const { home, peer, ann, bob } = await twoServers(t);
  const request = { msgId: 'late', from: ann, to: bob };
  assert.equal((await home.postSigned('peer.test', 'delete-request', request)).status, 200);
  assert.equal((await home.deliver(letter('late'))).delivered, true);
  await home.deliver(letter('other'));
  assert.deepEqual(
    peer.heldBy(bob).map((envelope) => envelope?.msgId),
    ['other'],
  );
});

test('a sender learns at once or later that the recipient is gone, and why nothing arrives', async (t) => {
  const { clock, home, peer } = await twoServers(t);
  assert.deepEqual(await home.deliver(letter('1', 'nobody:peer.test')), {
    delivered: false,
    queued: false,
    gone: 'no-such-user',
  });
  assert.deepEqual(await home.deliver(letter('1', 'nobody')), { delivered: false, queued: false });
  assert.equal(home.fedOldestQueued('peer.test'), 0);

  await peer.goDark();
  await home.deliver(letter('2', 'nobody:peer.test'));
  await home.deliver(letter('3'));
  clock.now += DAY;
  await home.drainOutbox();
  assert.deepEqual(fates(home), []);
  clock.now += 1;
  assert.deepEqual(await home.deliver(letter('4')), {
    delivered: false,
    queued: true,
    stale: true,
    since: START,
  });
  await home.drainOutbox();
  await home.drainOutbox();
  assert.deepEqual(fates(home).splice(0), [
    ['stale', undefined, '2'],
    ['stale', undefined, '3'],
  ]);

  await peer.listen();
  peer.store.createAccount('bob:peer.test', { salt: '', hash: '' });
  await home.drainOutbox();
  assert.deepEqual(fates(home).slice(2), [['gone', 'no-such-user', '2']]);
  await peer.goDark();
  await home.deliver(letter('5'));
  clock.now += 3 * DAY + 1;
  await home.drainOutbox();
  assert.deepEqual(fates(home).at(-1), ['expired', undefined, '5']);
  assert.ok(
    home.lines.includes(
      '[federation home.test] отброшено недоставленных (сервер получателя не появился за 3d): 1',
    ),
  );
  assert.deepEqual(outboxOf(home.store), []);
});

test('a clock that leaps ahead by days and back drops nothing that waits, and what comes later expires in time', async (t) => {
  const { clock, home, peer } = await twoServers(t);
  await peer.goDark();
  noteTime(home.store, clock.now);
  await home.deliver(letter('1'));
  for (const leap of [5 * DAY, 60_000, -5 * DAY]) {
    clock.now += leap;
    await home.drainOutbox();
    noteTime(home.store, clock.now);
    assert.equal(outboxOf(home.store).length, 1);
  }
  await home.deliver(letter('2'));
  for (const expected of [2, 2, 2, 1, 0]) {
    await home.drainOutbox();
    assert.equal(outboxOf(home.store).length, expected);
    clock.now += DAY;
    noteTime(home.store, clock.now);
  }
});

test('a server that was away for months learns what was deleted there and entrusted to its users, within five minutes', async (t) => {
  const { clock, home, peer, ann, bob } = await twoServers(t);
  const eve = peer.user('eve');
  for (const msgId of ['kept', 'deleted']) await home.deliver(letter(msgId));
  await home.deliver(letter('erased', eve));
  await peer.goDark();
  await home.askToDelete(bob, 'deleted', ann);
  await home.routeConvPurge(eve, ann, [], []);
  const owner = home.user('owner');
  home.legacy.configure(owner, { trustees: [{ userId: bob, role: 'heir' }, { userId: ann }] });
  await home.deliver(letter('too late'));
  clock.now += 3 * DAY + 1;
  await home.drainOutbox();
  assert.deepEqual(fates(home).at(-1), ['expired', undefined, 'too late']);
  home.store.endAccount(ann);

  clock.now += 170 * DAY;
  await home.drainOutbox();
  await peer.listen();
  clock.now += DAY / 288 - 1;
  await home.drainOutbox();
  assert.equal(outboxOf(home.store).length, 3);
  clock.now++;
  await home.drainOutbox();
  assert.deepEqual(outboxOf(home.store), []);
  assert.deepEqual(
    peer.store.listDuties(bob).map((duty) => duty.owner),
    [owner],
  );
  const held = [bob, eve].map((user) => peer.heldBy(user).map((envelope) => envelope?.msgId));
  assert.deepEqual(held, [['kept'], []]);

  await peer.goDark();
  await home.askToDelete(bob, 'kept', ann);
  clock.now += 180 * DAY + 1;
  await home.drainOutbox();
  assert.deepEqual(outboxOf(home.store), []);
});

test('a notice that was judged is not tried again; one that met a wrong clock is', async (t) => {
  const { clock, home, peer, ann, bob } = await twoServers(t);
  peer.store.setDmRetention(bob, ann, { ttl: '1w', owner: ann, at: START });
  const answer = await home.federationPost('peer.test', `${FED}dm-retention`, {
    to: bob,
    from: ann,
    ttl: '1d',
    at: START - 1,
  });
  assert.deepEqual([answer.ok, answer.status], [false, 409]);
  assert.deepEqual(outboxOf(home.store), []);

  const late = home.signFed('peer.test', `${FED}receipt`, { to: bob, from: ann });
  clock.now += DAY;
  assert.equal((await home.post('peer.test', 'receipt', late)).status, 403);
  await peer.goDark();
  await home.routeDmRetention(bob, ann, { ttl: '1d', at: clock.now });
  await home.routeDmRetention(bob, ann, { ttl: '', at: clock.now + 1 });
  assert.deepEqual(
    outboxOf(home.store).map((item) => item.kind !== 'media' && item.body.ttl),
    [''],
    'the newer setting makes the older one void',
  );
  await peer.listen();
  await home.routeDmRetention(bob, ann, { ttl: '1d', at: clock.now });
  assert.equal(outboxOf(home.store).length, 1, 'but an older one that comes through late does not');
});

test('an operator is told in the same words each time why nothing gets through: his clock is wrong, or only a proxy answers', async (t) => {
  const { clock, resolver } = createNetwork();
  const home = await startHomeserver(t, { clock: { now: clock.now + DAY / 4 }, resolver }, 'home.test');
  const peer = await startHomeserver(t, { clock, resolver }, 'peer.test');
  const [from, to] = [home.user('ann'), peer.user('bob')];
  resolver['off.test'] = await serve(t, (_, response) => response.writeHead(502).end('<html>'));
  for (const [who, domain, reason] of [
    [to, 'peer.test', 'часы'],
    ['bob:off.test', 'off.test', '(502)'],
  ] as const) {
    for (const msgId of ['1', '2']) assert.equal((await home.deliver({ from, to: who, msgId })).queued, true);
    const told = home.lines.filter((line) => line.includes(domain) && line.includes(reason));
    assert.equal(new Set(told).size, 1, 'the log says them once');
  }
});

test('a sender does not wait for a silent server, and what it takes late is not sent again', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', { patienceMs: 5 });
  home.user('ann');
  const held: ServerResponse[] = [];
  const posts: string[] = [];
  network.resolver['peer.test'] = await serve(t, (req, res) => {
    if (req.method === 'GET') return void res.end('{}');
    posts.push(String(req.url));
    held.push(res);
  });

  const results = await Promise.all(['1', '2', '3'].map((id) => home.deliver(letter(id))));
  assert.deepEqual(results, Array(3).fill({ delivered: false, queued: true }));
  assert.equal(outboxOf(home.store).length, 3, 'on disk meanwhile');
  await until(() => posts.length === 1);
  await home.drainOutbox();
  assert.equal(posts.length, 1);

  const answers = [{ status: 200 }, { status: 410, data: { code: 'user-deleted' } }, { status: 500 }];
  held[0]?.end(JSON.stringify({ results: answers }));
  await until(() => outboxOf(home.store).length === 1);
  assert.ok(home.store.isPeer('ann:home.test', 'bob:peer.test'));
  assert.deepEqual(
    fates(home).map(([state, code]) => [state, code]),
    [['gone', 'user-deleted']],
  );
  await until(() => {
    void home.drainOutbox();
    return posts.length === 2;
  });
});

test('what nobody would ask for again is on disk before another server hears of it', async (t) => {
  const { resolver, home, ann, bob } = await twoServers(t);
  const held: ServerResponse[] = [];
  resolver['peer.test'] = await serve(t, (_req, res) => void held.push(res));
  void home.routeDeletion(bob, { msgId: 'm', roomId: null });
  void home.routeReceipt({ from: ann, to: bob, msgIds: ['x'], status: 'read' });
  await until(() => held.length === 2);
  assert.equal(outboxOf(home.store).length, 2);
  for (const response of held) response.end('{}');
  await until(() => outboxOf(home.store).length === 0);
});

test('no message passes one that hangs on a way which is free again', async (t) => {
  const { resolver, home, peer, bob } = await twoServers(t);
  const hole = await serve(t, () => {});
  const free = resolver['peer.test'] ?? '';
  resolver['peer.test'] = hole;
  assert.equal((await home.deliver(letter('1'))).queued, true);
  resolver['peer.test'] = free;
  await home.deliver(letter('2'));
  await until(() => peer.heldBy(bob).length === 2);
  assert.deepEqual(peer.idsHeldBy(bob), ['1', '2']);
  assert.equal((await home.deliver(letter('3'))).delivered, true);
});

test('a silent server hardly holds up who comes after the first, and gets no more than twenty attempts at once', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', { patienceMs: 2000 });
  let posts = 0;
  network.resolver['peer.test'] = await serve(t, () => void posts++);
  const started = performance.now();
  for (let i = 0; i < 30; i++) {
    assert.equal((await home.deliver(letter(`${i}`, `u${i}:peer.test`))).queued, true);
  }
  assert.ok(performance.now() - started < 30_000, 'far less than 30 times the patience');
  await until(() => posts === 20);
  assert.equal(outboxOf(home.store).length, 30);
});

test('much may wait while the disk has room, and on a full one a sender leaves the others theirs but can take back his own', async (t) => {
  const network = createNetwork();
  const text = 'x'.repeat(17 * 1024 * 1024);
  for (const [freeDisk, isTaken] of [
    [2 ** 40, true],
    [4 * text.length, false],
  ] as const) {
    const home = await startHomeserver(t, network, 'home.test', { freeDisk });
    network.resolver['peer.test'] = 'http://127.0.0.1:9';
    assert.equal((await home.deliver({ ...letter('1'), text })).queued, true);
    assert.deepEqual(await home.deliver(letter('2')), { delivered: false, queued: isTaken });
    assert.equal((await home.deliver({ ...letter('3'), from: 'eve:home.test' })).queued, true);

    const takeBack = (msgId: string) =>
      home.messages.deleteMessage('ann:home.test', { msgId, peer: 'bob:peer.test', roomId: '' });
    await takeBack('1');
    assert.ok(
      outboxOf(home.store).every(
        (item) => 'path' in item && !(item.path === `${FED}send` && item.body.msgId === '1'),
      ),
    );
    t.mock.method(home.store, 'enqueueOutbox', () => {
      throw new Error('database or disk is full');
    });
    await assert.rejects(takeBack('2'), { status: 503 });
  }
});

test('a letter does not wait behind a newsletter that has waited longer', async (t) => {
  const { home, peer, bob, ann } = await twoServers(t);
  await peer.goDark();
  home.store._tx(() => {
    for (let n = 0; n < 1000; n++) {
      const body = { ...letter(`news${n}`), from: 'bot:home.test' };
      const item = { id: `${n}`, domain: 'peer.test', path: `${FED}send`, body, at: START, attempts: 1 };
      home.store.enqueueOutbox(item);
    }
  });
  await home.deliver(letter('1'));
  await peer.listen();
  const pass = home.drainOutbox();
  await until(() => peer.heldBy(bob).some((held) => held?.from === ann));
  assert.ok(peer.heldBy(bob).length < 100);
  await pass;
  // Reading all messages at each look would take longer than sending them.
  const count = peer.store._p('SELECT count(*) AS n FROM history');
  await until(() => {
    void home.drainOutbox();
    return count.get()?.n === 1001;
  });
  const news = peer.heldBy(bob).flatMap((held) => (held?.from === ann ? [] : [held?.msgId]));
  assert.deepEqual(
    news,
    Array.from({ length: 1000 }, (_, n) => `news${n}`),
    'in its order',
  );
});

test('news of a quiet room does not wait behind that of a busy one', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test');
  const told: string[] = [];
  network.resolver['peer.test'] = await serve(t, async (req, res) => {
    if (req.method === 'POST') told.push(((await json(req)) as { ev: { roomId: string } }).ev.roomId);
    res.end('{}');
  });
  const [busy, quiet] = [`!${'b'.repeat(16)}:home.test`, `!${'a'.repeat(16)}:home.test`];
  home.store._tx(() => {
    for (let n = 0; n <= 300; n++) {
      const body = { to: 'bob:peer.test', ev: { type: 'kicked', roomId: n < 300 ? busy : quiet } };
      const item = {
        id: `${n}`,
        domain: 'peer.test',
        path: `${FED}channel-evt`,
        body,
        at: START,
        attempts: 1,
      };
      home.store.enqueueOutbox(item);
    }
  });
  const pass = home.drainOutbox();
  await until(() => told.includes(quiet));
  assert.ok(told.length < 30);
  await pass;
});

test('whoever writes what another server takes slowly holds up himself alone', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', { patienceMs: PATIENCE_MS });
  const taken: string[] = [];
  const peer = await serve(t, async (req, res) => {
    if (req.method === 'GET') return void res.end('{}');
    const { from, msgId } = (await json(req)) as { from: string; msgId: string };
    if (from !== 'eve:home.test') res.end('{}');
    taken.push(msgId);
  });
  const fromEve = (n: number) => home.deliver({ ...letter(`eve${n}`), from: 'eve:home.test' });

  network.resolver['peer.test'] = 'http://127.0.0.1:9';
  for (let n = 0; n < 30; n++) await fromEve(n);
  for (const msgId of ['1', '2']) await home.deliver(letter(msgId));
  network.resolver['peer.test'] = peer;
  void home.drainOutbox();
  await until(() => taken.length > 2);
  assert.deepEqual(taken.toSorted(), ['1', '2', 'eve0'], 'what has waited');

  for (let n = 0; n < 30; n++) void fromEve(100 + n);
  assert.equal((await home.deliver(letter('3'))).delivered, true);
});

test('whose refused requests take long to send, rests before the next try, and nobody else does', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test');
  let tried: string[] = [];
  network.resolver['peer.test'] = await serve(t, async (req, res) => {
    if (req.method === 'GET') return void res.end('{}');
    tried.push(((await json(req)) as { from: string }).from);
    res.writeHead(500).end('{}');
  });
  for (const from of ['ann:home.test', 'eve:home.test']) await home.deliver({ ...letter('1'), from });
  let user = 0;
  t.mock.method(process, 'cpuUsage', (before = { user: 0 }) => ({ user: user - before.user, system: 0 }));
  const read = home.store.nextOutbox;
  t.mock.method(home.store, 'nextOutbox', (...place: Parameters<typeof read>) => {
    if (place[3] === 'eve:home.test') user += 60_000_000;
    return read(...place);
  });
  for (const expected of [['ann:home.test', 'eve:home.test'], ['ann:home.test']]) {
    tried = [];
    await home.drainOutbox();
    assert.deepEqual(tried.toSorted(), expected);
  }
});

test('whoever writes to any number of servers that never answer keeps nobody else waiting', async (t) => {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test');
  let looks = 0;
  const nobody = await serve(t, (_req, res) => {
    looks++;
    res.writeHead(500).end();
  });
  home.store._tx(() => {
    for (let n = 0; n < 500; n++) {
      const domain = `n${n}.test`;
      network.resolver[domain] = nobody;
      const body = { ...letter(`${n}`, `bob:${domain}`), from: 'eve:home.test' };
      home.store.enqueueOutbox({ id: `${n}`, domain, path: `${FED}send`, body, at: START, attempts: 1 });
    }
  });
  const ann = ['ann:home.test'];
  await turnOf(ann);
  for (const end = performance.now() + 5; performance.now() < end; );
  const pass = home.drainOutbox();
  await turnOf(ann);
  assert.ok(looks < 100, `${looks} looks came first`);
  await pass;
  const before = looks;
  await home.drainOutbox();
  assert.ok(before >= 500 && looks === before, 'and the next look is a while later');
});

test('neither a stranger who calls for receipts nor notices of rooms use up what a user may have waiting', async (t) => {
  const { home, peer, resolver } = await twoServers(t);
  resolver['evil.test'] = 'http://127.0.0.1:9';
  await peer.goDark();
  const msgIds = Array.from({ length: 80_000 }, (_, n) => `${n}`.padStart(256, 'm'));
  await home.routeReceipt({ from: 'ann:home.test', to: 'eve:evil.test', msgIds, status: 'received' });
  assert.equal((await home.deliver(letter('1'))).queued, true);

  const room = { id: 'r1:home.test', description: 'x'.repeat(10_000_000) };
  for (let i = 0; i < 10; i++) await home.routeInvite(`u${i}:evil.test`, room);
  const waiting = outboxOf(home.store).filter((item) => item.domain === 'evil.test');
  assert.ok(JSON.stringify(waiting).length < 100_000_000, 'notices without a sender are bounded as well');
});

test('what is taken off the list during a pass is not sent any more', async (t) => {
  const { home, peer, bob } = await twoServers(t);
  await peer.goDark();
  await home.deliver(letter('1'));
  await home.deliver(letter('2'));
  await peer.listen();
  const pass = home.drainOutbox();
  home.store.removeOutbox(outboxOf(home.store)[1]?.id ?? '');
  await pass;
  assert.deepEqual(peer.idsHeldBy(bob), ['1']);
});

test('ten thousand items for a dead server hold up neither live messages nor other servers', async (t) => {
  const { home, peer, bob, resolver } = await twoServers(t);
  resolver['dead.test'] = 'http://127.0.0.1:9';
  home.store._tx(() => {
    for (let i = 0; i < 10_000; i++) {
      const body = { ...letter(`d${i}`, 'x:dead.test'), text: 'x'.repeat(100) };
      const item = { id: `${i}`, domain: 'dead.test', path: `${FED}send`, body, at: START, attempts: 1 };
      home.store.enqueueOutbox(item);
    }
  });
  await peer.goDark();
  await home.deliver(letter('waiting'));
  await peer.listen();

  const took = await cpuMs(async () => {
    const pass = home.drainOutbox();
    const results = await Promise.all(Array.from({ length: 50 }, (_, i) => home.deliver(letter(`live${i}`))));
    assert.ok(results.every(({ delivered }) => delivered));
    await pass;
    const queued = Array.from({ length: 50 }, (_, i) => home.deliver(letter(`late${i}`, 'x:dead.test')));
    assert.ok((await Promise.all(queued)).every((result) => result.queued));
  });

  assert.equal(peer.heldBy(bob).length, 51);
  assert.ok(took < 6000, `${took} ms`);
  assert.equal(outboxOf(home.store).length, 10_050);
});

test('a purge that the disk refuses changes nothing, says so, and comes again from the other server', async (t) => {
  const { home, peer, ann, bob } = await twoServers(t);
  const eve = home.user('eve');
  const message = { from: ann, to: bob, msgId: 'm' };
  await home.deliver(message);
  await home.deliver({ ...message, to: eve });
  for (const { store } of [home, peer]) {
    store._once("CREATE TRIGGER full BEFORE DELETE ON history BEGIN SELECT raise(ABORT, 'full'); END").run();
  }
  await assert.rejects(home.purgeLocal(eve, ann, ['m'], [], { self: true }), /full/);
  assert.deepEqual([...home.store.purgeMarks(eve)], []);
  await assert.rejects(home.routeConvPurge(eve, ann, ['m'], []), /full/);

  await home.routeConvPurge(bob, ann, ['m'], []);
  assert.deepEqual([peer.heldBy(bob).length, outboxOf(home.store).length], [1, 1]);
  assert.ok(
    peer.lines.some((line) => line.includes('conv-purge: full')),
    'its operator learns of it',
  );
  peer.store._once('DROP TRIGGER full').run();
  await home.drainOutbox();
  assert.deepEqual([peer.heldBy(bob).length, outboxOf(home.store).length], [0, 0]);

  await peer.goDark();
  home.store
    ._once("CREATE TRIGGER none BEFORE INSERT ON outbox BEGIN SELECT raise(ABORT, 'full'); END")
    .run();
  await assert.rejects(home.routeConvPurge(bob, ann, ['m'], []), /не отправлен/);
});
