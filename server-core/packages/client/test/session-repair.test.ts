/*
 * Runs real clients against an in-memory post office and checks that two sides can read each other
 * again after sessions were lost, crossed or forged. Ids of unreadable messages go in through
 * noteLost. The repair then sends either a new handshake (hs) or a signed rekey signal, both
 * carrying the wanted ids, and the side that builds the new session emits a resend event. takeLost
 * shows which ids still wait to be asked for. Most tests mock the clock, because retries,
 * collecting and the age of signals depend on it.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { type Fields, fieldsOf } from '@tarvesk/wire';
import { pass, settled } from './support/clock.ts';
import { PostOffice, refused, until } from './support/post-office.ts';

/**
 * The order of the two ids decides the roles: the lower side builds a new session itself, the
 * higher one asks the lower for it.
 */
const LOW = 'anna:x.org';
const HIGH = 'boris:y.org';

/** Two clients without epoch keys, who have talked to each other. */
async function pair(t: TestContext) {
  t.mock.timers.enable({ apis: ['Date'], now: NOW });
  const office = new PostOffice();
  const low = await office.device(LOW, { caps: ['rk1'] });
  const high = await office.device(HIGH, { caps: ['rk1'] });
  await low.send(HIGH, 'привет');
  assert.deepEqual(office.texts(high), ['привет']);
  await high.send(LOW, 'и тебе');
  assert.deepEqual(office.texts(low), ['и тебе']);
  // Drops the greetings, so that counts and last entries of posted concern only what the test
  // itself causes.
  office.posted.length = 0;
  return { office, low, high };
}

const resends = (office: PostOffice, client: TarveskClient) =>
  office.events.get(client)?.filter(({ kind }) => kind === 'resend') ?? [];

/** Messages pass in both directions, whoever writes first. */
async function assertTalking(office: PostOffice, one: TarveskClient, other: TarveskClient): Promise<void> {
  // The third message shows that the answer has not upset the direction that was used first.
  for (const [from, to] of [
    [one, other],
    [other, one],
    [one, other],
  ] as const) {
    await from.send(to.userId, 'снова');
    assert.deepEqual(office.texts(to).at(-1), 'снова');
  }
}

/**
 * Months count from zero, so 11 is December. pair reads this only when a test calls it, and the
 * first test is registered below this line.
 */
const NOW = Date.UTC(2026, 11, 1);

test('the side with the lower id rebuilds a session that it has lost', async (t) => {
  const { office, low, high } = await pair(t);
  low.sessions.clear();
  await high.sendTextWithId(LOW, 'm1', 'не прочтут');
  // Noted before the mail is read, because the failed reading starts the repair and the id has to
  // be there by then.
  low.repair.noteLost(HIGH, 'm1');
  assert.deepEqual(office.texts(low), ['(нет сессии)']);
  await until(() => resends(office, low).length === 1);

  // The question for the lost message travels inside the handshake, so no separate request is
  // needed.
  assert.deepEqual(
    office.read(high).map((event) => event.kind === 'hs' && event.want),
    [['m1']],
  );
  assert.deepEqual(low.repair.takeLost(HIGH), []);
  await assertTalking(office, high, low);
});

test('the side with the higher id asks for a new session with a signed signal', async (t) => {
  const { office, low, high } = await pair(t);
  high.sessions.clear();
  await low.sendTextWithId(HIGH, 'm1', 'не прочтут');
  high.repair.noteLost(LOW, 'm1');
  assert.deepEqual(office.texts(high), ['(нет сессии)']);
  await until(() => high.repair.takeLost(LOW).length === 0);

  const [signal] = office.read(low);
  assert.ok(signal?.kind === 'rekey');
  // Emitting the signal makes low answer it. The direct call below repeats that answer, and still
  // there is one resend event and one handshake.
  low.delivery.emit(signal);
  // A host that answers as well changes nothing.
  await low.repair.answerRekey(HIGH, signal.want);
  await until(() => resends(office, low).length > 0);
  assert.deepEqual(resends(office, low), [{ kind: 'resend', peer: HIGH, msgIds: ['m1'] }]);
  assert.deepEqual(
    office.read(high).map(({ kind }) => kind),
    ['hs'],
  );
  await assertTalking(office, low, high);
});

test('an unreadable message that the sender could not be asked for is asked for after a restart', async (t) => {
  const { office, low, high } = await pair(t);
  // Refuses every send, so the questions can't leave and the ids have to stay in the client's
  // state.
  office.intercept = (path) => {
    if (path === 'send') throw refused();
    return undefined;
  };
  for (const client of [low, high]) {
    const peer = client === low ? HIGH : LOW;
    client.repair.noteLost(peer, 'm1');
    office.paths.length = 0;
    client.repair.renewSession(peer, 'd1', null);
    await until(() => office.paths.includes('send'));
  }
  office.intercept = () => undefined;

  for (const client of [low, high]) {
    // The trip through JSON shows that the waiting ids survive as plain text, as they would in
    // storage.
    const restarted = TarveskClient.fromState(JSON.parse(JSON.stringify(client.serializeState())));
    office.connect(restarted, office.accounts.get(client.userId)?.feed.length);
    // Questions wait for the end of the catch-up, so this call is what lets the restarted client
    // ask.
    restarted.delivery.endCatchUp();
    await until(() => restarted.repair.takeLost(client === low ? HIGH : LOW).length === 0);
  }
  // The mail of high is read first, which fixes the order of the expected list: the handshake from
  // low, then the signal from high.
  const asked = [...office.read(high), ...office.read(low)];
  assert.deepEqual(
    asked.map((event) => [event.kind, 'want' in event && event.want]),
    [
      ['hs', ['m1']],
      ['rekey', ['m1']],
    ],
  );
});

test('what was asked for in vain is asked for again, until it has come', async (t) => {
  const { office, low, high } = await pair(t);
  // pair has mocked only Date, and mock timers can't be enabled twice without a reset.
  t.mock.timers.reset();
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: NOW });
  const asked = () =>
    office.read(high).flatMap((event) => (event.kind === 'hs' && event.want.length > 0 ? [event.want] : []));
  for (const msgId of ['m1', 'm2']) low.repair.noteLost(HIGH, msgId);
  const { intercept } = office;
  let refusals = 0;
  // Counts the refusals, so that the test can wait until an attempt has really failed before it
  // lets requests through again.
  office.intercept = () => {
    refusals++;
    throw refused();
  };
  void low.duties.do('lostMessages');
  await until(() => refusals > 0);
  await settled();
  office.intercept = intercept;
  // The failed attempt is repeated within 30 seconds, with both ids in one question.
  t.mock.timers.tick(30_000);
  await until(() => low.repair.takeLost(HIGH).length === 0);
  assert.deepEqual(asked(), [['m1', 'm2']]);

  // m1 counts as arrived from here on. Although m2 was already asked for, it is asked for once
  // more within 90 seconds, in exactly one post and without m1.
  low.envelopes.markSeen({ msgId: 'm1', from: HIGH, fromDevice: 'd1', toDevice: 'd1' });
  const { length } = office.posted;
  await pass(t, 90_000);
  assert.equal(office.posted.length, length + 1);
  assert.deepEqual(asked(), [['m2']]);
});

test('a message that was on its way while its session was renewed is asked for, and comes again', async (t) => {
  const { office, low, high } = await pair(t);
  t.mock.timers.reset();
  t.mock.timers.enable({ apis: ['Date', 'setTimeout', 'setInterval'], now: NOW });
  const message = { t: 'text', body: 'в пути', msgId: 'm1' } as const;
  // Seals the message with the present session but doesn't post it. low renews the session next,
  // so the envelope arrives sealed with one that has been replaced.
  const { envs } = await high.messages.envelopesFor(LOW, { ...message });
  low.repair.renewNow(HIGH, 'd1');
  await until(() => resends(office, low).length === 1);
  office.read(high);

  let seq = 0;
  // Hands a row straight to the delivery. Each call takes a new seq, so the second arrival isn't
  // the same row again.
  const arrive = (envelope = envs[0]) =>
    low.delivery.takeRow({ envelope: { ...envelope, from: HIGH } as never, seq: ++seq, at: Date.now() });
  assert.ok(arrive()?.error);
  await pass(t, 10_000);
  const question = await until(() => office.read(high).find(({ kind }) => kind === 'hs'));
  assert.deepEqual(question.kind === 'hs' && question.want, ['m1']);

  // Sends the same text under the same id. The failed first arrival must not have marked m1 as
  // seen, or this copy would be dropped as a duplicate.
  await high.resendText(LOW, 'm1', message.body, null, { redeliver: true });
  const again = arrive(office.posted.at(-1));
  assert.equal(again.kind === 'text' && again.text, message.body);
});

test('questions that go out together count as one', async (t) => {
  const { office, low } = await pair(t);
  low.repair.noteLost(HIGH, 'm1');
  for (let i = 0; i < 6; i++) {
    // Without this, the renewal just made would hold back the next one, and six questions could
    // not go out together.
    low.repair.renewedAt.clear();
    low.repair.renewSession(HIGH, 'd1', null);
  }
  await until(() => resends(office, low).length === 6);
  // Six questions in a row that counted as six tries could use up the patience for m1 before any
  // answer had time to come.
  assert.ok(low._lost.get(HIGH)?.has('m1'), 'it is asked for again when nothing comes of them');
});

test('a homeserver that names thousands keeps nobody from being asked for what is lost', async () => {
  const client = new TarveskClient({ name: 'Анна', userId: LOW, baseUrl: 'http://x.org' });
  for (const msgId of ['m1', 'm2']) client.repair.noteLost(HIGH, msgId);
  // Each of these peers has one lost id. If a full list dropped its oldest entries, the two ids of
  // HIGH, noted first, would be the first to go.
  for (let n = 0; n < 50_000; n++) client.repair.noteLost(`u${n}:evil.org`, 'm');
  client.delivery.isCaughtUp = false;
  await client.repair.askForLost();
  assert.deepEqual(client.repair.takeLost(HIGH), ['m1', 'm2']);
});

test('silent homeservers hold up no question to others, nor the next one', async (t) => {
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: NOW });
  const office = new PostOffice();
  const low = await office.device(LOW);
  const { deviceList } = low;
  // The device lists of these users never arrive. A repair that waited for them one after another
  // would not reach the friend at the end of the list.
  low.deviceList = (userId, options) =>
    userId.endsWith('evil.org') ? new Promise(() => {}) : deviceList(userId, options);
  for (let n = 0; n < 100; n++) low.repair.noteLost(`u${n}:evil.org`, 'm');
  for (const peer of [HIGH, 'clara:z.org']) {
    const friend = await office.device(peer);
    low.repair.noteLost(peer, 'm1');
    // Not awaited, since the hundred silent lists may keep it from ending. The second round starts
    // while those of the first are still open, and must get through all the same.
    void low.duties.do('lostMessages');
    await pass(t, 10_000);
    assert.deepEqual(
      office.read(friend).map((event) => event.kind === 'hs' && event.want),
      [['m1']],
    );
  }
});

test('two sides that start at once end with sessions that both can use', async () => {
  const office = new PostOffice();
  const low = await office.device(LOW, { caps: [] });
  const high = await office.device(HIGH, { caps: [] });
  // Each side builds its own session before it has seen the other's. The one from the lower id
  // prevails: high reads its message, while low gets an error in brackets and then renews.
  await Promise.all([low.send(HIGH, 'от Анны'), high.send(LOW, 'от Бориса')]);
  assert.deepEqual(office.texts(high), ['от Анны']);
  assert.match(office.texts(low)[0] ?? '', /^\(/);
  await until(() => resends(office, low).length === 1);
  office.read(high);
  await assertTalking(office, high, low);
});

test('a new device reads and answers a friend who wrote while the account had none', async () => {
  // Four cases: the account has the lower or the higher id, and either the new device or the
  // friend writes first afterwards.
  for (const [userId, peer] of [
    [LOW, HIGH],
    [HIGH, LOW],
  ] as const)
    for (const isAnswer of [true, false]) {
      const office = new PostOffice();
      const device = await office.device(userId, { caps: [] });
      const friend = await office.device(peer, { caps: [] });
      const account = office.accounts.get(userId);
      assert.ok(account);
      const { devices, manifest } = account;
      // While the friend writes, the account lists no devices and no manifest. Both are put back
      // afterwards, when the device has read the message.
      Object.assign(account, { devices: new Map(), manifest: null });
      await friend.send(userId, 'есть кто?');
      assert.deepEqual(office.texts(device), ['есть кто?']);
      Object.assign(account, { devices, manifest });
      // Makes the friend fetch the device list anew. Otherwise he would go on with the empty one
      // that he has just learnt.
      delete friend.devices.learnt(userId).devices;
      await (isAnswer ? assertTalking(office, device, friend) : assertTalking(office, friend, device));
    }
});

test('a friend whose app signs no keys yet goes on being read once the user has compared him', async (t) => {
  const { office, low, high } = await pair(t);
  // Strips the signatures from the keys that low has already learnt, as if the app of high had
  // never made any. The comparison of fingerprints has to stand in for them.
  for (const { bundle } of low.devices.learnt(HIGH).devices?.devs ?? []) delete bundle.identityKeySignature;
  low.devices.compare(HIGH, high.fingerprint ?? '');
  await high.send(LOW, 'ты ещё здесь?');
  assert.deepEqual(office.texts(low).at(-1), 'ты ещё здесь?');
});

test('a friend who wrote before his device had a key of its own reads the answer', async () => {
  const office = new PostOffice();
  const friend = await office.device(LOW, { caps: [] });
  const device = await office.device(HIGH, { caps: [] });
  const { deviceIdentity } = friend;
  // The first message goes out without a device key. The key is back before the answer comes,
  // which must open all the same.
  friend.deviceIdentity = null;
  await friend.send(HIGH, 'есть кто?');
  friend.deviceIdentity = deviceIdentity;
  assert.deepEqual(office.texts(device), ['есть кто?']);
  await assertTalking(office, device, friend);
});

const dropSignature = (bundle: Fields, identityKey: unknown): Fields => {
  // Works on a copy, so the bundle that the office keeps for HIGH stays intact.
  const { identityKeySignature: _, ...rest } = bundle;
  return { ...rest, identityKey };
};

// Each case gives what Boris reads in the end and what the homeserver answers instead of the
// truth. undefined lets the real answer through.
for (const [name, received, lie] of [
  ['and tells the truth about keys', ['секрет'], () => undefined],
  [
    'and serves its key without a signature',
    ['(invalid tag)'],
    (path: string, office: PostOffice, identityKey: string) => {
      if (path === 'bundle') return dropSignature(fieldsOf(office.accounts.get(HIGH)?.bundle), identityKey);
      const devices = [...(office.accounts.get(HIGH)?.devices.values() ?? [])];
      const bundles = devices.map((d) => ({ ...d, bundle: dropSignature(fieldsOf(d.bundle), identityKey) }));
      return path === 'devices' ? { devices: bundles } : undefined;
    },
  ],
  [
    'and hides all keys',
    [],
    (path: string) => {
      if (path === 'bundle') throw refused(502);
      return path === 'devices' ? { devices: [] } : undefined;
    },
  ],
] as const) {
  test(`a homeserver that slips in a session ${name} reads no answer`, async () => {
    const office = new PostOffice();
    const anna = await office.device(LOW, { caps: [] });
    const boris = await office.device(HIGH, { caps: [] });
    await anna.deviceList(HIGH, { maxAgeMs: 0 });
    // Has the id of HIGH but keys of its own, because it is made in a separate office.
    const forger = await new PostOffice().device(HIGH, { caps: [] });
    // Its own office knows no Anna, so it needs her view of the lists to seal something for her.
    forger.deviceList = anna.deviceList;
    const { envs } = await forger.messages.envelopesFor(LOW, { t: 'text', body: 'это я, Борис' });
    const fromDevice = received.length > 0 ? 'd1' : undefined;
    for (const envelope of envs) office.accounts.get(LOW)?.feed.push({ ...envelope, from: HIGH, fromDevice });
    office.intercept = (path) => lie(path, office, forger.devicePreKeys?.publicBundle.identityKey ?? '');
    // Joined texts are separated by commas, which the pattern refuses, so this also proves that
    // there is exactly one error.
    assert.match(`${office.texts(anna)}`, /^\([^,]+\)$/, 'an error');

    // Anna forgets the genuine list, so that her answer depends on what the lying homeserver tells
    // her.
    delete anna.devices.learnt(HIGH).devices;
    await anna.send(HIGH, 'секрет').catch(() => {});
    const sealed = office.posted.filter(({ to }) => to === HIGH);
    // Whatever was sealed for HIGH must stay closed to the forger. When all keys are hidden there
    // may be nothing here, and her send may have failed.
    for (const envelope of sealed) {
      const seen = forger.inbound.decode({ ...envelope, from: LOW, fromDevice: 'd1' }, true);
      assert.ok(seen.error);
    }
    assert.deepEqual(office.texts(boris), received);
  });
}

test('only a fresh, signed and new signal is obeyed', async (t) => {
  const { office, low, high } = await pair(t);
  await high.repair.requestRekey(LOW);
  const signal = office.posted.at(-1);
  assert.ok(signal?.rkTs);
  const devices = await low.deviceList(HIGH);
  // Each call notes the signal afresh with some fields changed, then asks whether it holds.
  const obeys = (changes: object, list = devices) => {
    low.repair.noteSignal({ ...signal, ...changes });
    return low.repair.isSignalGenuine(HIGH, list);
  };

  assert.equal(await obeys({ rkSig: undefined }), false);
  // The signature covers the time, so a shift of a single millisecond breaks it.
  assert.equal(await obeys({ rkTs: signal.rkTs + 1 }), false);
  assert.equal(await obeys({ rkSig: 'подпись' }), false);
  // Eleven minutes later the untouched signal is too old.
  t.mock.timers.tick(660_000);
  assert.equal(await obeys({}), false);
  t.mock.timers.setTime(NOW + 1000);
  // The refusals before have not used the signal up. Being accepted does, so the same signal fails
  // on the next line.
  assert.equal(await obeys({}), true);
  assert.equal(await obeys({}), false);

  const sessions = [...low.sessions];
  // A forged signal leads to an event for the app and leaves the sessions as they were.
  low.repair.noteSignal({ ...signal, rkSig: 'подпись' });
  await low.repair.answerRekey(HIGH, ['m1']);
  assert.deepEqual(office.events.get(low)?.at(-1), { kind: 'rekey-rejected', peer: HIGH });
  assert.deepEqual([...low.sessions], sessions);
});

for (const wrong of ['asks', 'is asked'])
  test(`a signal is obeyed when the clock of the device that ${wrong} is an hour ahead`, async (t) => {
    const { office, low, high } = await pair(t);
    // Both devices share one mocked clock, so it is set to the time of whichever acts next. The
    // wrong one reads NOW plus 3,600,000 ms, and its skewMs of -3,600,000 brings that back to NOW.
    const clockOf = (isWrong: boolean) => t.mock.timers.setTime(NOW + (isWrong ? 3_600_000 : 0));
    // As its homeserver has told it.
    (wrong === 'asks' ? high : low).skewMs = -3_600_000;
    clockOf(wrong === 'asks');
    await high.repair.requestRekey(LOW);
    clockOf(wrong === 'is asked');
    for (const signal of office.posted.slice(-1)) low.repair.noteSignal(signal);
    assert.ok(await low.repair.isSignalGenuine(HIGH, await low.deviceList(HIGH)));
  });

test('wanted ids of one peer are collected, and answered a hundred at a time', async (t) => {
  const { office, low } = await pair(t);
  t.mock.timers.reset();
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: NOW });
  // Accepts every signal, so that only the collecting and splitting of ids is tested.
  low.repair.isSignalGenuine = async () => true;
  const ids = Array.from({ length: 150 }, (_, i) => `m${i}`);
  await low.repair.answerRekey(HIGH, ids);
  await low.repair.answerRekey(HIGH, ['late']);
  t.mock.timers.tick(15_000);
  await low.repair.answerRekey(HIGH, ['next']);
  await low.repair.answerRekey(HIGH, ['last']);
  t.mock.timers.tick(15_000);
  await until(() => resends(office, low).length > 2);
  // The first 100 of 150 ids go in one event. The other 50 wait and are joined by late, which
  // makes 51, and the two ids that come after the tick form the third.
  assert.deepEqual(
    resends(office, low).map((event) => event.kind === 'resend' && event.msgIds),
    [ids.slice(0, 100), [...ids.slice(100), 'late'], ['next', 'last']],
  );
});

test('a signal is answered once, however slow the line is', async (t) => {
  const { office, low, high } = await pair(t);
  t.mock.timers.reset();
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: NOW });
  await high.repair.requestRekey(LOW, ['m1']);
  const [signal] = office.read(low);
  assert.ok(signal?.kind === 'rekey');
  const { deviceList } = low;
  low.deviceList = async (...question) => {
    // The device list takes 20 seconds, longer than the 15 in which ids are collected. A second
    // round that began meanwhile would show up as another resend event.
    await new Promise((done) => setTimeout(done, 20_000));
    return deviceList(...question);
  };
  low.delivery.emit(signal);
  await pass(t, 60_000);
  assert.deepEqual(office.events.get(low)?.slice(1), [{ kind: 'resend', peer: HIGH, msgIds: ['m1'] }]);
});

test('failures of a backlog lead to one repair a peer, after it', async (t) => {
  const { low } = await pair(t);
  const repaired: unknown[] = [];
  low.repair.requestRekey = async () => true;
  // Notes who would be written to and reports that nothing was delivered, so the lost id has to go
  // on waiting.
  low.messages.sendObject = async (peer) => {
    repaired.push(peer);
    return { msgId: '', delivered: false, queued: false };
  };
  low.repair.noteLost(HIGH, 'm1');
  low.delivery.isCaughtUp = false;
  // Reading a backlog fails many times for one peer. The requests are only remembered until it
  // ends, and two devices with three failures still make one repair.
  for (const device of ['a', 'b', 'a']) low.repair.renewSession(HIGH, device, null);
  low.repair.renewSession(HIGH, 'c', '!room:x.org');
  // A device of the own account leads to no repair: LOW is missing from the final list.
  low.repair.renewSession(LOW, 'c', null);
  await low.duties.do('lostMessages');
  assert.deepEqual(repaired, []);
  low.delivery.isCaughtUp = true;
  low.repair.renewDeferred();
  // Comes right after the deferred repair and adds no second one.
  low.repair.renewSession(HIGH, 'a', null);
  await settled();
  assert.deepEqual(repaired, [HIGH]);
  await until(() => low.repair.takeLost(HIGH).length === 1);
});

test('the user can reset the sessions with a contact', async (t) => {
  const { office, low, high } = await pair(t);
  // Notes m0 to m500. The reset asks for the newest 200, m301 to m500, so m300 is the newest that
  // still waits.
  for (let i = 0; i < 501; i++) low.repair.noteLost(HIGH, `m${i}`);
  // There are no sessions to reset with oneself, so the own id is refused.
  assert.equal(await low.resetPeerSessions(LOW), false);
  assert.equal(await low.resetPeerSessions(HIGH), true);
  const [event] = office.read(high);
  assert.ok(event?.kind === 'hs');
  assert.deepEqual([event.want.length, event.want.at(-1)], [200, 'm500']);
  assert.equal(low.repair.takeLost(HIGH).at(-1), 'm300');
  await assertTalking(office, high, low);
});

test('every text of a long backlog that nothing opens is asked for again', async (t) => {
  const { low } = await pair(t);
  t.mock.timers.reset();
  t.mock.timers.enable({ apis: ['Date', 'setTimeout', 'setInterval'] });
  const asked = new Set<string>();
  low.messages.sendObject = async (_peer, inner) => {
    // Messages that carry no wanted ids add nothing. The set counts an id once, however often it
    // is asked for.
    for (const msgId of ('want' in inner && (inner.want as string[])) || []) asked.add(msgId);
    return { msgId: '', delivered: true, queued: false };
  };
  low.delivery.isCaughtUp = false;
  const payload = { header: {}, ct: 'ab' };
  for (let i = 0; i < 2500; i++) {
    // No session exists for this device and the header is empty, so none of the 2500 envelopes can
    // be opened.
    const envelope = { type: 'message', from: HIGH, fromDevice: 'gone', to: LOW, msgId: `m${i}`, payload };
    low.delivery.takeRow({ envelope: envelope as never, seq: i + 1, at: Date.now() });
  }
  low.delivery.isCaughtUp = true;
  // Stops as soon as all have been asked for. The limit of 500 steps, 1,000,000 ms of mocked time,
  // turns a lost id into a failure and not an endless loop.
  for (let left = 500; left > 0 && asked.size < 2500; left--) await pass(t, 2000);
  assert.equal(asked.size, 2500);
});
