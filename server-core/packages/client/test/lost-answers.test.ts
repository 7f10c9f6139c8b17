/** What a client does when one request of many fails: nothing may be lost, and nothing told wrongly. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { type ClientState, TarveskClient } from '@tarvesk/client/inside';
import { fieldsOf } from '@tarvesk/wire';
import { pass } from './support/clock.ts';
import { push } from './support/feed.ts';
import { PostOffice, refused, until } from './support/post-office.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';

const saved = (client: TarveskClient) => JSON.parse(JSON.stringify(client.serializeState()));

function restart(office: PostOffice, client: TarveskClient): TarveskClient {
  const started = TarveskClient.fromState(saved(client));
  office.connect(started);
  return started;
}

test('a text for a room that was written without a network keeps its time', async () => {
  const anna = await new PostOffice().device(ANNA);
  const times: unknown[] = [];
  anna.rooms.sendInner = async ({ id }, { sts, msgId = '' }) => {
    times.push(sts);
    return { roomId: id, msgId, delivered: true, queued: false };
  };
  anna.getRoom = async () => Promise.reject(refused());
  anna.nowMs = () => 1000;
  await assert.rejects(anna.sendRoomWithId('!r:x.org', 'm1', 'привет'));
  anna.getRoom = async (id) => ({ id, type: 'group' });
  anna.nowMs = () => 5000;
  await anna.sendRoomWithId('!r:x.org', 'm1', 'привет');
  assert.deepEqual(times, [1000]);
});

for (const [name, answer] of [
  ['fails', null],
  ['only says that the other homeserver is down', { devices: [] }],
] as const) {
  test(`a device list that ${name} leaves the known one in use, also after a restart`, async () => {
    const office = new PostOffice();
    const anna = await office.device(ANNA);
    const boris = await office.device(BORIS, { deviceId: 'phone' });
    await anna.send(BORIS, 'раз');
    await boris.deviceList(ANNA);
    office.intercept = (path) => {
      if (path !== 'devices' && path !== 'bundle') return undefined;
      if (answer && path === 'devices') return answer;
      throw refused(502, 'server-unreachable');
    };
    for (const client of [anna, restart(office, anna)]) {
      await client.deviceList(BORIS, { maxAgeMs: 0 });
      const { delivered } = await client.sendTextWithId(BORIS, `m${office.posted.length}`, 'два');
      assert.equal(delivered, true);
      assert.ok(office.posted.findLast(({ to }) => to === BORIS)?.ek, 'not by a pairwise session');
    }
    assert.deepEqual(office.texts(boris), ['раз', 'два', 'два']);
  });
}

for (const [what, change, kind] of [
  ['a gift that is paid for', (anna: TarveskClient) => anna.sendGift(BORIS, { giftId: 7 }), 'gift'],
  ['an auto-delete period', (anna: TarveskClient) => anna.setDmRetention(BORIS, '1d'), 'sys'],
] as const)
  test(`${what} is told, although the homeserver was away at that moment`, async () => {
    const office = new PostOffice();
    const anna = await office.device(ANNA);
    const boris = await office.device(BORIS);
    await anna.send(BORIS, 'раз');
    anna.bank.ensureRegistered = async () => {};
    anna.bank.signed = async () => ({ balance: 5, gift: { name: 'Роза' } });
    office.intercept = (path) => {
      if (path === 'send') throw refused(502);
      return path === 'conversation/retention' ? { ttl: '1d', owner: ANNA } : undefined;
    };
    await change(anna);
    office.intercept = () => undefined;
    await restart(office, anna).duties.do('requests');
    await boris.deviceList(ANNA);
    assert.ok(office.read(boris).some((event) => event.kind === kind));
  });

for (const answer of [null, { devices: [] }]) {
  test(`without a real answer about the devices of a peer nothing goes out by a pairwise session: ${JSON.stringify(answer)}`, async () => {
    const office = new PostOffice();
    const anna = await office.device(ANNA);
    const boris = await office.device(BORIS);
    office.intercept = (path) => {
      if (path !== 'devices') return undefined;
      if (answer) return answer;
      throw refused();
    };
    const before = anna.nowMs();
    anna.nowMs = () => before;
    await assert.rejects(anna.sendTextWithId(BORIS, 'm1', 'привет'), { message: 'offline' });
    office.intercept = () => undefined;
    const again = restart(office, anna);
    again.nowMs = () => before + 60_000;
    assert.equal((await again.sendTextWithId(BORIS, 'm1', 'привет')).delivered, true);
    assert.ok(office.posted.findLast(({ to }) => to === BORIS)?.ek);
    await boris.deviceList(ANNA);
    const text = office.read(boris).find(({ kind }) => kind === 'text');
    assert.equal(text && 'sts' in text && text.sts, before, 'the time of writing is that of the first try');
    again.nowMs = () => before - 3_600_000;
    await again.sendTextWithId(BORIS, 'm1', 'привет');
    assert.equal(again.writtenAt.get('m1'), again.nowMs(), 'unless that lies ahead: the clock was wrong');
  });
}

for (const [name, answer] of [
  ['fails', refused()],
  ['only says that the homeserver could not store it', { ok: true, delivered: false, queued: false }],
  ['is refused, as the login has just ended', refused(401)],
] as const) {
  test(`the copy for the own other devices is repeated when its request ${name}, also after a crash`, async (t) => {
    const office = new PostOffice();
    const phone = await office.device(ANNA, { deviceId: 'phone' });
    const tablet = await office.device(ANNA, { deviceId: 'tablet' });
    await office.device(BORIS);
    t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
    office.intercept = (path, { selfsync }) => {
      if (path !== 'send' || !selfsync) return undefined;
      if (!(answer instanceof Error)) return answer;
      phone.net.isAuthLost = answer.status === 401;
      throw answer;
    };
    office.read(tablet);
    let stored = saved(phone);
    phone.persistHook = () => {
      stored = saved(phone);
    };
    await phone.sendTextWithId(BORIS, 'm1', 'раз');
    await phone.sendTextWithId(BORIS, 'm2', 'два');
    await phone.pinDirect(BORIS, 'm1');
    await phone.callTaken(BORIS, 'c1');
    const atCrash = stored;
    await pass(t, 20_000);
    const copies = () => office.read(tablet).map(({ kind, msgId }) => (kind === 'sync-sent' ? msgId : kind));
    assert.deepEqual(copies(), []);

    const started = TarveskClient.fromState(atCrash);
    office.connect(started);
    office.intercept = () => undefined;
    await started.connectRealtime(() => {});
    started.disconnectRealtime();
    await pass(t, 1000);
    assert.deepEqual(copies(), ['m1', 'm2', 'pin', 'call-taken']);
    assert.equal(saved(started).unsent, undefined);
  });
}

test('the copy for one device that failed is repeated, and a refused one is not', async (t) => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const phone = await office.device(BORIS, { deviceId: 'phone', caps: [] });
  const laptop = await office.device(BORIS, { deviceId: 'laptop', caps: [] });
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  let answer: object | number | undefined;
  office.intercept = (path, { toDevice }) => {
    if (path !== 'send' || toDevice !== 'laptop') return undefined;
    if (typeof answer === 'object') return { ...answer };
    throw refused(answer);
  };
  assert.equal((await anna.sendTextWithId(BORIS, 'm1', 'раз')).delivered, true);
  // An empty answer is not the homeserver's, so the copy is sent again. After a 403 it is not.
  answer = {};
  await anna.sendTextWithId(BORIS, 'm2', 'два');
  answer = 403;
  await anna.sendTextWithId(BORIS, 'm3', 'три');
  office.intercept = () => undefined;
  await pass(t, 10_000);
  assert.deepEqual(
    [office.texts(phone), office.texts(laptop)],
    [
      ['раз', 'два', 'три'],
      ['раз', 'два'],
    ],
  );
});

test('a device without the keys of its account sends nothing that nobody could read', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const boris = await office.device(BORIS);
  await anna.send(BORIS, 'раз');
  const { length } = office.posted;
  anna._keysMissing = true;
  await assert.rejects(anna.send(BORIS, 'два'), /Сначала восстановите ключи/);
  await assert.rejects(anna.sendTextWithId(BORIS, 'm2', 'два'), /Сначала восстановите ключи/);
  assert.equal(office.posted.length, length);

  // With the account's own keys back, the peer can read the next text.
  const own = await office.device(ANNA, { deviceId: 'other' });
  anna.account.importSecret(own.account.exportSecret());
  await anna.send(BORIS, 'три');
  await boris.deviceList(ANNA);
  assert.deepEqual(office.texts(boris).at(-1), 'три');
});

test('a message that reached nobody says why', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  await office.device(BORIS);
  office.intercept = (path) => {
    if (path === 'send') throw refused(429, 'too-many');
    return undefined;
  };
  assert.partialDeepStrictEqual(await anna.send(BORIS, 'привет'), {
    delivered: false,
    queued: false,
    reason: 'too-many',
  });
  office.intercept = (path) => {
    if (path === 'send') throw refused();
    return undefined;
  };
  assert.equal((await anna.send(BORIS, 'привет')).reason, 'offline');
  anna._get = async () => {
    throw refused();
  };
  assert.equal((await anna.send('vera:y.org', 'привет')).reason, 'offline', 'to a new contact');
});

test('a text whose question for the devices was lost is repeated, although another one has found them', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  await office.device(BORIS);
  const { _get } = anna;
  let isLost = true;
  anna._get = async (path) => {
    if (path.includes('/devices') && isLost) {
      isLost = false;
      throw refused();
    }
    if (path.includes('/peer-state')) await other;
    return _get(path);
  };
  const first = anna.send(BORIS, 'раз');
  const other = anna.send(BORIS, 'два');
  assert.equal((await first).reason, 'offline');
  assert.equal((await other).delivered, true);
});

test('a message that was not sent is not shown as sent on the own other devices', async () => {
  const office = new PostOffice();
  const phone = await office.device(ANNA, { deviceId: 'phone' });
  const tablet = await office.device(ANNA, { deviceId: 'tablet' });
  await office.device(BORIS);
  const blob = { mediaId: 'f', key: 'k', nonce: 'n' };
  const sends = [
    () => phone.send(BORIS, 'раз'),
    () => phone.sendUploadedAttachment(BORIS, blob, 1, { filename: 'a.txt' }),
  ];
  const copies = () => office.read(tablet).filter(({ kind }) => kind === 'sync-sent').length;
  for (const send of sends) {
    office.intercept = (path, { to }) => {
      if (path === 'send' && to === BORIS) throw refused();
      return undefined;
    };
    const { delivered, queued } = await send();
    assert.deepEqual([delivered, queued, copies()], [false, false, 0]);
    office.intercept = () => undefined;
    await send();
    assert.equal(copies(), 1);
  }
});

test('what waits to be sent follows the deletions and edits made since', async (t) => {
  const office = new PostOffice();
  const phone = await office.device(ANNA, { deviceId: 'phone' });
  const tablet = await office.device(ANNA, { deviceId: 'tablet' });
  await office.device(BORIS);
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  let isDown = true;
  office.intercept = (path, { selfsync }) => {
    if (path === 'edit' || path === 'messages/delete') return { ok: true };
    if (isDown && selfsync) throw refused();
    return undefined;
  };
  office.read(tablet);
  for (const msgId of ['kept', 'deleted here', 'deleted elsewhere']) {
    await phone.sendTextWithId(BORIS, msgId, 'раз');
  }
  isDown = false;
  await phone.editText(BORIS, 'kept', 'два');
  await phone.deleteMessage('deleted here', BORIS);
  push(phone, { type: 'delete', msgId: 'deleted elsewhere', roomId: null });
  await pass(t, 20_000);
  assert.deepEqual(
    office
      .read(tablet)
      .flatMap((event) => ('inner' in event ? [[event.kind, fieldsOf(event.inner).body]] : [])),
    [
      ['sync-sent', 'раз'],
      ['sync-edit', 'два'],
    ],
  );
});

test('an edit that is tried again holds against an older one of another own device', async () => {
  const office = new PostOffice();
  const phone = await office.device(ANNA, { deviceId: 'phone' });
  const tablet = await office.device(ANNA, { deviceId: 'tablet' });
  await office.device(BORIS);
  await phone.sendTextWithId(BORIS, 'm1', 'раз');
  office.intercept = (path) => (path === 'edit' ? { ok: true } : undefined);
  const { editedAt } = await tablet.editText(BORIS, 'm1', 'два');
  await phone.editText(BORIS, 'm1', 'три', null, { editedAt: editedAt + 1 });
  assert.deepEqual(
    office.read(phone).filter(({ kind }) => kind === 'sync-edit'),
    [],
  );
});

test('a thousand receipts of a stranger push nothing out that the user did', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  office.intercept = () => {
    throw refused();
  };
  await anna.net.outbox.add({ path: 'cancel', body: {} });
  const notes = Array.from({ length: 1000 }, (_, n) => anna.sync.copyReceipt('eve:y.org', [`m${n}`], 'read'));
  await Promise.all(notes);
  assert.deepEqual([anna.unsent.length, anna.unsent[0]?.path], [1000, 'cancel']);
});

test('after a short failure what waits goes out within seconds, however much it is', async (t) => {
  const office = new PostOffice();
  const phone = await office.device(ANNA, { deviceId: 'phone' });
  await office.device(ANNA, { deviceId: 'tablet' });
  await office.device(BORIS);
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: Date.now() });
  t.mock.method(performance, 'now', () => Date.now());
  // A proxy refuses one request just after the connect. It goes through with the next answer to any other.
  await phone.duties.do('requests');
  office.intercept = (_path, { selfsync }) => {
    if (selfsync) throw refused(503);
    return undefined;
  };
  await phone.sendTextWithId(BORIS, 'first', 'раз');
  office.intercept = () => undefined;
  phone.net.outbox.noteAnswer();
  await pass(t, 1);
  assert.equal(phone.unsent.length, 0);

  office.intercept = (_path, { selfsync }) => {
    if (selfsync) throw refused();
    return undefined;
  };
  for (let i = 0; i < 12; i++) await phone.sendTextWithId(BORIS, `m${i}`, 'раз');
  await pass(t, 6000);
  assert.equal(phone.unsent.length, 12);
  office.intercept = () => undefined;
  await pass(t, 12_000);
  assert.equal(phone.unsent.length, 0);

  // After hours without a network the first answer to any request has the waiting ones sent.
  office.intercept = () => {
    throw refused();
  };
  await phone.net.outbox.add({ path: '/_tarvesk/client/v1/send', body: { to: BORIS, msgId: 'late' } });
  await pass(t, 3_600_000);
  office.intercept = () => undefined;
  phone.net.outbox.noteAnswer();
  await pass(t, 1000);
  assert.equal(phone.unsent.length, 0);
});

test('a text is sent only once the state that holds its waiting copy is saved', async () => {
  const office = new PostOffice();
  const phone = await office.device(ANNA, { deviceId: 'phone' });
  await office.device(BORIS);
  office.intercept = (_path, { selfsync }) => {
    if (selfsync) throw refused();
    return undefined;
  };
  const steps: string[] = [];
  phone.persistHook = {
    saveMessages: () => {},
    async saveState() {
      const { unsent } = saved(phone);
      for (let turns = 0; turns < 20; turns++) await setImmediate();
      steps.push(`saved ${unsent?.length}`);
    },
  };
  await phone.sendTextWithId(BORIS, 'm1', 'раз');
  steps.push('sent');
  assert.deepEqual(steps.slice(-2), ['saved 1', 'sent']);
  phone.disconnectRealtime();
});

test('a device is stored before anybody can write to it', async () => {
  const office = new PostOffice();
  const first = await office.device(ANNA);
  const phone = new TarveskClient({
    name: 'Анна',
    userId: ANNA,
    baseUrl: 'http://post.test:1',
    deviceId: 'new',
  });
  phone.account.importSecret(first.account.exportSecret());
  office.connect(phone);
  const steps: string[] = [];
  phone.persistHook = async () => {
    const { device } = saved(phone);
    for (let turns = 0; turns < 20; turns++) await setImmediate();
    if (device) steps.push('stored');
  };
  office.intercept = (path) => {
    if (path === 'devices/publish') steps.push('published');
    return undefined;
  };
  await phone.publishDevice();
  assert.deepEqual(steps.slice(0, 2), ['stored', 'published']);
  phone.disconnectRealtime();
});

test('nothing that waits goes into a chat that was erased meanwhile, here or elsewhere', async () => {
  const office = new PostOffice();
  const phone = await office.device(ANNA, { deviceId: 'phone' });
  office.intercept = () => {
    throw refused();
  };
  const path = '/_tarvesk/client/v1/send';
  const copy = (sp: string) => ({ path, body: { to: ANNA, sp, selfsync: 'sealed', msgId: `of ${sp}` } });
  const left = () => phone.unsent.map(({ body, about }) => about ?? fieldsOf(body).msgId);
  const peers = [BORIS, 'vera:x.org', 'gleb:x.org'];
  await phone.net.outbox.add(...peers.map(copy), { path, body: { to: BORIS, msgId: 'text' } });
  await phone.syncDraft(BORIS, 'began');
  await phone.setContactAlias(BORIS, 'Боря');
  await phone.wipeConversation(BORIS);
  const alias = `alias|${BORIS}`;
  assert.deepEqual(left(), ['of vera:x.org', 'of gleb:x.org', alias], 'his name is no part of the chat');

  const [now, hour] = [phone.nowMs(), 3_600_000];
  phone.unsent = phone.unsent.map((request) => ({ ...request, at: now - hour }));
  office.intercept = (name) => {
    if (name !== 'purges') throw refused();
    const marks = { 'vera:x.org': now, 'gleb:x.org': now - 2 * hour };
    return { purges: Object.entries(marks).map(([peer, at]) => ({ peer, seq: 1, at })) };
  };
  await phone.duties.do('requests');
  assert.deepEqual(left(), ['of gleb:x.org', alias]);
});

test('the key that a first message is sealed with is saved at once', async () => {
  const office = new PostOffice();
  const [anna] = [await office.device(ANNA), await office.device(BORIS)];
  let stored: ClientState | undefined;
  anna.commitDelayMs = 3_600_000;
  anna.persistHook = () => {
    stored = saved(anna);
  };
  await anna.send(BORIS, 'раз');
  await until(() => stored?.ek.mine.length === 1);
});
