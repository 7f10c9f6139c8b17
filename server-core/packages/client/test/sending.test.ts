/*
 * Plays sending between clients that a `PostOffice` joins: a test puts devices on it, sends, and
 * then looks at what was posted and which texts each device reads. Trouble comes from
 * `office.intercept`, or from replacing `_get`, `_post` or `rooms.post` on one client. A contact
 * who begins anew is played by deleting the inbox and the account before `office.device` is called
 * again. What was posted piles up in the office, so tests that count it empty the list between
 * their steps. Apart from the user ids, the tests share nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ClientState, TarveskClient } from '@tarvesk/client/inside';
import { fieldsOf, listOf } from '@tarvesk/wire';
import { person } from './support/people.ts';
import { PostOffice, refused, until } from './support/post-office.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';
const CARL = 'carl:z.org';

test('one account-wide copy serves devices with epoch keys, others get their own', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const phone = await office.device(BORIS, { deviceId: 'phone' });
  const laptop = await office.device(BORIS, { deviceId: 'laptop' });
  // Each call empties the list, so a round sees only its own copies. Those that carry a `kind` are
  // dropped, not kept for later.
  const messages = () => office.posted.splice(0).filter(({ kind }) => !kind);

  await anna.send(BORIS, 'всем сразу');
  const together = messages();
  assert.deepEqual(
    together.map(({ toDevice, ek }) => [toDevice, Boolean(ek)]),
    [[undefined, true]],
  );
  // Each device learns the sender's keys before it reads, as it would from the inbox.
  for (const device of [phone, laptop]) await device.deviceList(ANNA);
  const old = await office.device(BORIS, { deviceId: 'old', caps: [] });
  for (const device of [phone, laptop]) assert.deepEqual(office.texts(device), ['всем сразу']);

  // Without a learnt list the next send has to ask for the devices, and so it meets 'old', which
  // signed up after the first text.
  delete anna.devices.learnt(BORIS).devices;
  await anna.send(BORIS, 'каждому');
  const copies = messages();
  // A single device without epoch keys ends the account-wide copy: each device is now addressed by
  // name, and only 'old' needs a session with a handshake.
  assert.deepEqual(
    copies.map(({ toDevice, ek, handshake }) => [toDevice, Boolean(ek), Boolean(handshake)]),
    [
      ['phone', true, false],
      ['laptop', true, false],
      ['old', false, true],
    ],
  );
  // The text is sealed once under the epoch key and the same payload goes to both devices.
  assert.deepEqual(copies[0]?.payload, copies[1]?.payload);
  for (const device of [phone, laptop, old]) assert.deepEqual(office.texts(device), ['каждому']);

  // An object of this type goes to each of the three devices by itself and never under the epoch
  // key, even to those that have it.
  await anna.messages.sendObject(BORIS, { t: 'hs' });
  assert.deepEqual(
    office.posted.slice(-3).map(({ ek, kind }) => [ek, kind]),
    [
      [undefined, 'hs'],
      [undefined, 'hs'],
      [undefined, 'hs'],
    ],
  );
});

test('a text goes out by the known list of devices, and once more when the present one shows others', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const boris = await office.device(BORIS);
  await boris.deviceList(ANNA);
  await anna.send(BORIS, 'раз');
  // Moves the known list a minute into the past, which makes it due for a new look without
  // touching the clock. If no list is known, only a throwaway object changes.
  const grow = () => Object.assign(anna.devices.learnt(BORIS).devices ?? {}, { at: Date.now() - 60_000 });

  grow();
  const ask = anna._get;
  const answer = Promise.withResolvers<void>();
  // Holds back the request for devices until the first send has returned. A send that waited for
  // the present list would hang here.
  anna._get = (path) => answer.promise.then(() => ask(path));
  office.intercept = (path) => (path === 'send' ? { queued: true } : undefined);
  assert.ok((await anna.send(BORIS, 'его сервера нет')).queued);
  // The promise stays resolved, so the held question goes on and later ones pass without delay.
  answer.resolve();
  office.intercept = () => undefined;

  const laptop = await office.device(BORIS, { deviceId: 'laptop' });
  grow();
  await anna.send(BORIS, 'два');
  // The comparison with the present list runs on after `send` has returned, so the test waits
  // until the laptop has been given the epoch key.
  await until(() => anna.ek.sharedTo[`${BORIS}|laptop`]);
  const old = await office.device(BORIS, { deviceId: 'old', caps: [] });
  grow();
  await anna.send(BORIS, 'три');
  assert.equal(office.texts(old).at(-1), 'три');

  // Fixes the present root as the compared one. The account is then made anew with another root,
  // and the send has to end as neither delivered nor queued, without throwing.
  anna.devices.compare(BORIS, anna.devices.rootOf(BORIS));
  office.events.delete(boris);
  office.accounts.delete(BORIS);
  for (const client of [laptop, old]) office.events.delete(client);
  await office.device(BORIS);
  grow();
  const { delivered, queued } = await anna.send(BORIS, 'кто это?');
  assert.deepEqual([delivered, queued], [false, false], 'a verified contact has another root');
});

test('a text is stored beside its copy for devices that a friend has just lost', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  // Forgets the list first, so each round works with the present devices. It returns the
  // `redeliver` flags of two posts, the text and then the reaction.
  const sealed = async () => {
    delete anna.devices.learnt(BORIS).devices;
    await anna.sendTextWithId(BORIS, 'm1', 'раз');
    await anna.messages.sendObject(BORIS, { t: 'reaction', target: 'm1', emoji: '+', on: true });
    return office.posted.splice(0).flatMap(({ kind, redeliver }) => (kind ? [] : [redeliver]));
  };
  const boris = await office.device(BORIS);
  assert.deepEqual(await sealed(), [undefined, undefined]);
  office.events.delete(boris);
  office.accounts.delete(BORIS);
  await office.device(BORIS);
  // Only the text is marked after the contact has begun anew. The reaction goes out plain in both
  // rounds.
  assert.deepEqual(await sealed(), [true, undefined]);
});

test('a group text does not wait for the present list of known devices, and is owed to whose homeserver is silent', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  await office.device(BORIS);
  await anna.send(BORIS, 'раз');
  const requests: string[] = [];
  // Requests about CARL fail at once, as from a silent homeserver. Those about BORIS never settle,
  // so a group text that waited for them would never go out.
  anna._get = (path) => {
    if (path.includes(encodeURIComponent(CARL))) return Promise.reject(refused(502));
    requests.push('devices');
    return new Promise(() => {});
  };
  const readers: unknown[] = [];
  anna.rooms.post = async (path, { envelopes }) => {
    requests.push(path);
    readers.push(...listOf(envelopes).map((envelope) => fieldsOf(envelope).to));
    return {};
  };
  // The first two texts find a list that is a minute old and ask for a new one. The third finds it
  // 30 seconds old and does not, so 'devices' stands only twice among the requests.
  for (const [body, age] of [
    ['два', 60_000],
    ['три', 60_000],
    ['четыре', 30_000],
  ] as const) {
    for (const user of [BORIS, CARL])
      Object.assign(anna.devices.learnt(user).devices ?? {}, { at: Date.now() - age });
    const room = { id: '!r:x.org', type: 'group', owner: ANNA, members: [BORIS, CARL] };
    await anna.rooms.sendInner(room, { t: 'text', body });
  }
  // BORIS gets every text at once, and for CARL each one leaves its own entry in `owed`, so a
  // member who cannot be reached does not hold up the others.
  assert.deepEqual(readers, [BORIS, BORIS, BORIS]);
  assert.deepEqual(
    anna.owed.map(({ to }) => to),
    [[CARL], [CARL], [CARL]],
  );
  assert.deepEqual(requests, ['send', 'devices', 'send', 'devices', 'send'], 'asked once a minute');

  // When no member at all can be reached, the send is rejected instead of being counted as done
  // with a debt.
  const silent = { id: '!s:x.org', type: 'group', owner: ANNA, members: [CARL] };
  const toNobody = anna.rooms.sendInner(silent, { t: 'text', body: 'раз' });
  await assert.rejects(toNobody, { code: 'offline' }, 'the host tries again');
});

test('a group text reaches a friend who has begun anew, and one from before holds up none that he may have', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const before = await office.device(BORIS);
  const room = { id: '!r:x.org', type: 'group', owner: ANNA, members: [BORIS] };
  let tries = 0;
  // Taken off its object and called without it, so `sendToMember` must not depend on `this`.
  const { sendToMember } = anna.rooms;
  anna.rooms.sendToMember = (...member) => {
    tries++;
    return sendToMember(...member);
  };
  const sent: unknown[] = [];
  anna.rooms.post = async (_path, { envelopes }) => {
    sent.push(...listOf(envelopes).map((envelope) => fieldsOf(envelope).msgId));
    return {};
  };
  const write = (msgId: string) => anna.rooms.sendInner(room, { t: 'text', body: msgId, msgId });
  await write('before');
  office.events.delete(before);
  office.accounts.delete(BORIS);
  await office.device(BORIS);
  // The list has to look a minute old, or 'anew' would go out by the former keys without a second
  // look.
  Object.assign(anna.devices.learnt(BORIS).devices ?? {}, { at: Date.now() - 60_000 });
  await write('anew');
  // 'anew' is posted twice, first by the known list and then for the new keys, which makes three
  // with 'before'. Without this wait 'later' could come between the two.
  await until(() => sent.length === 3);
  await write('later');
  assert.deepEqual(sent.splice(0), ['before', 'anew', 'anew', 'later']);

  const late = (msgId: string) => anna.rooms.owe(room.id, [BORIS], { t: 'text', body: msgId, msgId });
  for (const msgId of ['before', 'later']) await late(msgId);
  tries = 0;
  // The result is what is still owed: 'later' goes out and 'before' stays. `tries` is 1 because
  // 'before' is passed over without an attempt, so it cannot block what follows it.
  assert.equal(await anna.rooms.sendOwed(), 1);
  assert.deepEqual([sent, tries], [['later'], 1], 'the first one was for his former keys');

  // The compared root no longer fits the account, so nothing can be sealed for BORIS. All three
  // texts stay owed, and after the first failure the others are not tried.
  anna.devices.compare(BORIS, 'another root');
  for (const msgId of ['one', 'two']) await late(msgId);
  tries = 0;
  assert.equal(await anna.rooms.sendOwed(), 3);
  assert.equal(tries, 1, 'whom nothing can be sealed for costs one try');
});

test('a contact with new keys gets again what was written to them, from any own device, and nothing older', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const tablet = await office.device(ANNA, { deviceId: 'd2' });
  const before = await office.device(BORIS);
  await anna.sendTextWithId(BORIS, 'old', 'раньше');
  office.events.delete(before);
  office.accounts.delete(BORIS);
  await office.device(BORIS);
  // A maximum age of 0 forces a fresh list, so 'old' was written before the new keys became known
  // and 'new' after it.
  await anna.deviceList(BORIS, { maxAgeMs: 0 });
  await anna.sendTextWithId(BORIS, 'new', 'теперь');

  // The tablet knows the contact by the former fingerprint and has sent neither text itself. It
  // must still tell them apart: 'old' is refused for the changed key, and 'new' may go again.
  tablet.devices.meet(BORIS, before.fingerprint ?? '');
  const reasons = async () => {
    const sent = ['old', 'new'].map((msgId) => tablet.resendText(BORIS, msgId, 'снова'));
    return (await Promise.all(sent)).map(({ reason }) => reason);
  };
  assert.deepEqual(await reasons(), ['key-changed', undefined]);
  // Once the user accepts the new key on this device, the older text may be sent again too.
  await tablet.acceptKeyChange(BORIS);
  assert.deepEqual(await reasons(), [undefined, undefined]);
});

test('the handshake travels until the device has answered', async () => {
  const office = new PostOffice();
  // Without caps there are no epoch keys, so the texts travel in sessions between the two devices,
  // and these begin with a handshake.
  const anna = await office.device(ANNA, { caps: [] });
  const boris = await office.device(BORIS, { caps: [] });
  const shakes = () => office.posted.splice(0).map(({ handshake }) => Boolean(handshake));

  await anna.send(BORIS, '1');
  await anna.send(BORIS, '2');
  assert.deepEqual(office.texts(boris), ['1', '2']);
  await boris.send(ANNA, '3');
  // Reading the answer is a needed step: only after it does the sender know that the session
  // stands.
  assert.deepEqual(office.texts(anna), ['3']);
  await anna.send(BORIS, '4');
  assert.deepEqual(office.texts(boris), ['4']);
  // Of the four texts only '1' and '2' carry the handshake. It is repeated because the first one
  // might have been lost.
  assert.deepEqual(shakes().filter(Boolean).length, 2);
});

test('accounts without a device registry write to each other and to themselves', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA, { deviceId: null });
  const boris = await office.device(BORIS, { deviceId: null });
  await anna.send(BORIS, 'туда');
  assert.deepEqual(office.texts(boris), ['туда']);
  await boris.send(ANNA, 'обратно');
  assert.deepEqual(office.texts(anna), ['обратно']);
  // Where there is no registry, no post may name a device.
  assert.equal(
    office.posted.some(({ toDevice }) => toDevice),
    false,
  );

  // Sender and reader are the same client here, so several texts in a row show that its sending
  // and reading do not upset each other.
  for (const text of ['раз', 'два', 'три']) await anna.send(ANNA, text);
  assert.deepEqual(office.texts(anna), ['раз', 'два', 'три']);
});

test('a deleted account ends the sending at once', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  await office.device(BORIS, { deviceId: 'a', caps: [] });
  await office.device(BORIS, { deviceId: 'b', caps: [] });
  // Refuses each send with the end of the account. There are two devices that need copies of their
  // own, so going on after the first refusal would show as a second 'send'.
  office.intercept = (path) => {
    if (path === 'send') throw Object.assign(refused(410, 'user-deleted'), { deletedAt: 7 });
    return undefined;
  };
  office.paths.length = 0;
  const gone = { message: 'Пользователь удалил аккаунт', code: 'user-deleted', gone: true, deletedAt: 7 };
  await assert.rejects(anna.send(BORIS, 'привет'), gone);
  office.paths.length = 0;
  await assert.rejects(anna.sendTextWithId(BORIS, 'm', 'привет'), gone);
  assert.equal(office.paths.filter((path) => path === 'send').length, 1);
  // The refusal has already told the state and the time, so `peerState` answers from memory and
  // asks nobody.
  assert.deepEqual(await anna.peerState(BORIS), { state: 'user-deleted', deletedAt: 7, diedOn: null });
  assert.equal(office.paths.includes('peer-state'), false);
});

test('a message with an id of its own is reported as unsent, and why', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  await office.device(BORIS);
  // With every request failing, the error must be the plain 'offline' and not a guess about the
  // contact.
  office.intercept = () => {
    throw refused();
  };
  await assert.rejects(anna.sendTextWithId(BORIS, 'id1', 'привет'), { message: 'offline' });
  office.intercept = (path) => {
    if (path === 'peer-state') return { state: 'unreachable' };
    throw refused(502, 'server-unreachable');
  };
  // Drops what the client has learnt about the contact, so the second attempt starts from nothing
  // and meets the new refusal.
  anna.sessions.clear();
  delete anna.devices.learnt(BORIS).devices;
  await assert.rejects(anna.sendTextWithId(BORIS, 'id1', 'привет'), { code: 'server-unreachable' });
});

// A 404 for the state means that the homeserver does not know the question, and the bundle decides
// instead: found is 'ok', 404 is 'no-such-user', 502 is 'unreachable'. Where the second answer is
// null, the first one settles the matter, also when it leaves the state unknown.
for (const [name, peerAnswer, bundleAnswer, state] of [
  ['a state', { state: 'user-memorial', diedOn: '2020-01-01' }, null, 'user-memorial'],
  ['an old homeserver that has the user', refused(404), { userId: BORIS }, 'ok'],
  ['an old homeserver without the user', refused(404), refused(404), 'no-such-user'],
  ['an old homeserver that cannot reach the other', refused(404), refused(502), 'unreachable'],
  ['a refusal', refused(403), null, 'unknown'],
  ['no network', refused(), null, 'unknown'],
] as const) {
  test(`the state of a peer from ${name}`, async () => {
    const client = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x.test:1' });
    let questions = 0;
    client._get = async (path) => {
      questions++;
      const answer = path.includes('/peer-state?') ? peerAnswer : bundleAnswer;
      if (answer instanceof Error) throw answer;
      return { ...answer };
    };
    assert.equal((await client.peerState(BORIS)).state, state);
    // Asks a second time and compares the counts. A known state must come from memory, while an
    // unknown one must not stick after a passing failure.
    const asked = questions;
    await client.peerState(BORIS);
    assert.equal(questions > asked, state === 'unknown', 'only what is known is not asked again');
  });
}

test('a host gets the error of a result that says that the account has ended', () => {
  // In the result `gone` holds the reason itself. In the error the reason moves to `code`, and
  // `gone` is just true.
  const result = { msgId: 'a', delivered: false, queued: false, gone: 'user-deleted', deletedAt: 5 } as const;
  const told = { message: 'Пользователь удалил аккаунт', code: 'user-deleted', gone: true, deletedAt: 5 };
  assert.throws(() => {
    throw TarveskClient.goneError(result);
  }, told);
});

test('a friend who signs up after the first text gets photos too', async (t) => {
  // Only the date is mocked, so real timers still run and `tick` merely moves the time.
  t.mock.timers.enable({ apis: ['Date'], now: 1_800_000_000_000 });
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  office.intercept = (path) => (path === 'peer-state' ? { state: 'no-such-user' } : undefined);
  await assert.rejects(anna.send(BORIS, 'Ты здесь?'), { code: 'no-such-user' });
  await office.device(BORIS);
  office.intercept = (path) => (path === 'peer-state' ? { state: 'ok' } : undefined);
  // Moves just past a minute, so that a 'no-such-user' remembered for that long no longer stands
  // in the way of the photo.
  t.mock.timers.tick(60_001);
  const file = { mediaId: 'm', key: 'k', nonce: 'n' };
  assert.equal((await anna.sendUploadedAttachment(BORIS, file, 1)).delivered, true);
});

test('many states are asked in batches, and a failed batch ends the asking', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000 });
  const client = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x.test:1' });
  const sizes: number[] = [];
  client._post = async (_path, body) => {
    const { userIds } = body as { userIds: string[] };
    sizes.push(userIds.length);
    // The first two batches succeed and every later one fails.
    if (sizes.length > 2) throw refused();
    return { states: Object.fromEntries(userIds.map((id) => [id, { state: 'ok' }])) };
  };
  const ids = Array.from({ length: 301 }, (_, i) => `u${i}:x.org`);
  // The repeated id, the own account, the room and the name without a homeserver are all left out,
  // so 301 users remain and go as 300 and 1.
  const asked = [...ids, 'u1:x.org', ANNA, '!room:x.org', 'nobody'];
  assert.equal(Object.keys(await client.peerStates(asked)).length, 301);
  assert.deepEqual(sizes, [300, 1]);
  assert.equal(Object.keys(await client.peerStates(ids)).length, 301);
  // After a little more than ten minutes the states count as old and are asked again. The first
  // batch of 300 fails, and the one for the last user is not even tried.
  t.mock.timers.tick(600_001);
  assert.deepEqual(await client.peerStates(ids), {});
  assert.deepEqual(sizes, [300, 1, 300]);
  client._get = async () => {
    throw refused();
  };
  // For a single user the old state is still given when the network fails, whereas `peerStates`
  // leaves out what it could not renew.
  assert.deepEqual(await client.peerState('u1:x.org'), { state: 'ok' });
});

test('a message that is repeated after a crash keeps its time', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_800_000_000_000 });
  const client = await person('ann');
  const { promise, resolve } = Promise.withResolvers<ClientState>();
  // Keeps the first state that is saved after the stamp was given, as a host would find it after a
  // crash.
  client.persistHook = { saveMessages() {}, saveState: () => resolve(client.serializeState()) };
  const at = client.messages.stamps.of('m1');
  // Runs the delayed save and also moves the clock by five seconds, so a stamp that was not in the
  // saved state would come out different.
  t.mock.timers.tick(5000);
  const restarted = TarveskClient.fromState(structuredClone(await promise));
  assert.equal(restarted.messages.stamps.of('m1'), at);
});

test('an answer stands below its question, also when the clock of its writer is behind', async () => {
  const office = new PostOffice();
  const [anna, boris] = [await office.device(ANNA), await office.device(BORIS)];
  await boris.deviceList(ANNA);
  // This writer's clock is ten seconds behind, so its raw time would put the answer above the
  // question.
  boris.clockSkewMs = () => -10_000;
  const times = [];
  for (const [from, to] of [
    [anna, boris],
    [boris, anna],
    [boris, anna],
  ] as const) {
    // Hosts ask for the time with each message that they draw.
    for (let looks = 0; looks < 100_000; looks++) from.nowMs();
    await from.send(to.userId, 'да');
    // Reading is part of the order: the next writer learns the time of the question here and can
    // place the answer after it.
    times.push(Number(office.read(to).find(({ kind }) => kind === 'text')?.sts));
  }
  // The set removes equal times and the sort puts them in order, so this holds only if each text
  // is later than the one before. Sorting as strings is enough, since the times have the same
  // number of digits.
  assert.deepEqual(times, [...new Set(times)].sort());
});
