/** Long backlogs whose keys come late: every text is shown, and none confirmed before it is stored. */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { TarveskClient } from '@tarvesk/client/inside';
import { fieldsOf } from '@tarvesk/wire';
import type { ReceivedEnvelope } from '../src/client/types/envelope.ts';
import { pass } from './support/clock.ts';
import { push } from './support/feed.ts';
import { PostOffice, refused } from './support/post-office.ts';

// One clock for the whole file: clients of an earlier test go on, and a timer that they clear would take away one of
// another clock.
const { timers } = mock;
// The mocked Date starts at the real time and then stands still until a test moves it, so
// deadlines built from Date.now() and the client's timers run on the same clock.
timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: Date.now() });

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';

/** Boris was away while Anna wrote; what reaches him now comes by the inbox and the live link. */
async function backlog(texts: number) {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const tablet = await office.device(ANNA, { deviceId: 'tablet' });
  const boris = await office.device(BORIS);
  // He has written to a device that she no longer has.
  boris.ek.sharedTo[`${ANNA}|former`] = { key: Date.now() };
  // Each text is its number padded with spaces to 3000 characters. The handlers trim it again, so
  // the text of m7 is compared as '7'.
  for (let i = 0; i < texts; i++) await anna.sendTextWithId(BORIS, `m${i}`, `${i}`.padEnd(3000));

  // Read anew on each call, because the feed grows while a test runs.
  const feed = (): ReceivedEnvelope[] => office.accounts.get(BORIS)?.feed ?? [];
  // Sequence numbers start at 1 while the feed starts at 0: row(0) has seq 1. The clone keeps the
  // client from changing the envelope that a later fetch will hand out again.
  const row = (i: number) => ({ envelope: structuredClone(feed()[i]), seq: i + 1, at: Date.now() });
  const shown = new Map<string, string>();
  const stored = new Set<string>();
  /** What waits in the saved state, or is to be asked for again. */
  let known = new Set<string | undefined>();
  const faults: string[] = [];
  const { _get: get, _post: post } = boris;
  boris._get = async (path) => {
    const { pathname, searchParams } = new URL(path, 'http://x');
    if (!pathname.endsWith('/inbox')) return get(path);
    // The last seq that he has is also the index of the next row. With since=200 and limit=100 the
    // slice holds indexes 200 to 299, and row(200) carries seq 201.
    const since = Number(searchParams.get('since'));
    const rows = feed().slice(since, since + Number(searchParams.get('limit')));
    return { messages: rows.map((_, i) => row(since + i)) };
  };
  // An ack for seq 5 covers indexes 0 to 4. Whatever it covers that has an ek must by then be
  // stored or be in the saved state; otherwise a restart would lose it, and its id goes to faults.
  // Envelopes without ek are not checked.
  boris._post = async (path, body) => {
    if (!path.endsWith('/ack')) return post(path, body);
    for (const { msgId = '', ek } of feed().slice(0, Number(fieldsOf(body).seq))) {
      if (ek && !stored.has(msgId) && !known.has(msgId)) faults.push(msgId);
    }
    return {};
  };
  // A Map keeps the place of a key's first insertion. A text that first shows as 'error' and is
  // opened later replaces its value but not its position, so the order checks see the order of
  // first showing.
  boris.link.onEvent = (event) => {
    if (event.from === ANNA && event.msgId)
      shown.set(event.msgId, event.kind === 'text' ? event.text.trim() : 'error');
  };
  boris.persistHook = {
    saveMessages: () => {
      for (const msgId of shown.keys()) stored.add(msgId);
    },
    // The set is replaced, not extended. A message that has left both the waiting ones and the
    // lost ones counts as known no longer, and must have been stored before the next ack covers
    // it.
    saveState: () => {
      const lost = boris._lost.get(ANNA)?.keys() ?? [];
      known = new Set([...[...boris.epoch.waiting].map(({ env }) => env.msgId), ...lost]);
    },
  };
  function connect(): void {
    boris.delivery.markConnecting();
    // What the homeserver pushes by itself; the inbox has the rest.
    for (let i = 0; i < 300; i++) push(boris, { type: 'message', ...row(i) });
    push(boris, { type: 'backlog', more: true });
  }

  const readable = () => [...shown.values()].filter((text) => text !== 'error').length;
  // Connects on the first call, then moves the clock in steps of 250 ms, so 15 000 ms are at most
  // 60 steps. It returns quietly when the time runs out, so the caller has to assert the result
  // itself.
  async function passUntil(ms: number, isDone: () => boolean): Promise<void> {
    if (boris.delivery.isCaughtUp === undefined) connect();
    for (let left = ms; left > 0 && !isDone(); left -= 250) await pass({ mock }, 250);
  }
  return { office, anna, tablet, boris, feed, row, shown, readable, faults, pass: passUntil };
}

// Each row gives the seconds for which the device list is refused, the number of first texts
// written by the tablet, and the seconds allowed afterwards for the rest to become readable.
for (const [seconds, lost, wait] of [
  [21, 1, 12],
  [180, 1, 180],
  [21, 12, 120],
] as const)
  test(`a long backlog whose sender is found after ${seconds} s is read but for ${lost}, though he is away`, async () => {
    const office = new PostOffice();
    const anna = await office.device(ANNA);
    const tablet = await office.device(ANNA, { deviceId: 'tablet' });
    const boris = await office.device(BORIS);
    const COUNT = 1050;
    // The tablet's key never comes.
    for (let n = 0; n < COUNT; n++) await (n < lost ? tablet : anna).sendTextWithId(BORIS, `m${n}`, `${n}`);
    const shown = new Map<string, string>();
    boris.link.onEvent = (event) => {
      if (event.msgId) shown.set(event.msgId, event.kind === 'text' ? event.text.trim() : 'error');
    };
    let isSilent = true;
    // A refusal hits only the device list, and only while isSilent holds. Whatever is sent to Anna
    // is answered here as delivered; undefined leaves the request to the office.
    office.intercept = (path, body) => {
      if (isSilent && path === 'devices') throw refused();
      return body.to === ANNA ? { delivered: true } : undefined;
    };
    const feed = office.accounts.get(BORIS)?.feed ?? [];
    const isMissing = ({ kind, fromDevice }: ReceivedEnvelope) =>
      kind === 'ek-share' && fromDevice === 'tablet';
    // The rows are numbered after the tablet's key shares are taken out, so the client sees no gap
    // in seq that would hint at them.
    for (const [n, envelope] of feed.filter((envelope) => !isMissing(envelope)).entries())
      boris.delivery.takeRow({ envelope: structuredClone(envelope), seq: n + 1, at: Date.now() });
    await pass({ mock }, seconds * 1000);
    boris.epoch.mustPause();
    // Some texts must already stand as errors here, or the count below would not prove that such
    // errors are replaced once the sender is found.
    assert.ok([...shown.values()].includes('error'));
    isSilent = false;
    const unread = () => [...shown.values()].filter((text) => text === 'error');
    for (let n = 0; n < wait && unread().length > lost; n++) await pass({ mock }, 1000);
    // The size shows that no text is missing, the unread count that exactly the tablet's texts
    // stay errors.
    assert.deepEqual([unread().length, shown.size], [lost, COUNT]);
  });

function withoutDevices(path: string): undefined {
  if (path === 'devices') throw refused();
}

test('a lost text that the history has opened stays known as lost until the host has stored it', async () => {
  const { anna, boris, row, shown } = await backlog(2);
  for (const n of [0, 1]) push(boris, { type: 'message', ...row(n) });
  await pass({ mock }, 1000);
  await anna.sendTextWithId(BORIS, 'late', 'поздно');
  // The row of this text was never pushed to him, so it is marked as lost by hand, and only the
  // history can bring it.
  boris.repair.noteLost(ANNA, 'late');
  const { promise, resolve } = Promise.withResolvers<void>();
  // The promise stays open until resolve is called, which stands for a host that is still writing.
  boris.persistHook = { saveMessages: () => promise, saveState: () => {} };
  await boris.repair.ask(ANNA);
  assert.equal(shown.get('late'), 'поздно');
  const isLost = () => Boolean(boris._lost.get(ANNA)?.has('late'));
  // The elements are evaluated from left to right, so isLost looks at the state after takeLost.
  // The text is not handed out to be asked for again, yet its entry remains.
  assert.deepEqual([boris.repair.takeLost(ANNA), isLost()], [[], true]);
  resolve();
  await pass({ mock }, 5000);
  boris.repair.takeLost(ANNA);
  assert.equal(isLost(), false);
});

test('a text that waits for its key when it is deleted is not shown any more', async () => {
  // This pass is the backlog's own, which connects first; the imported one used in the test above
  // only moves the clock.
  const { office, boris, shown, readable, pass } = await backlog(3);
  office.intercept = withoutDevices;
  await pass(15_000, () => false);
  assert.equal(shown.size, 0);
  push(boris, { type: 'delete', msgId: 'm1', roomId: null });
  office.intercept = () => undefined;
  await pass(600_000, () => readable() === 2);
  // The extra time gives m1 the chance to turn up late, after the other two are already readable.
  await pass(15_000, () => false);
  assert.deepEqual(
    [...shown],
    [
      ['m0', '0'],
      ['m2', '2'],
    ],
  );
});

test('many first texts of a new contact are shown in their order', async () => {
  const { shown, readable, pass } = await backlog(500);
  await pass(60_000, () => readable() === 500);
  assert.deepEqual(
    [...shown.values()],
    Array.from({ length: 500 }, (_, i) => `${i}`),
  );
});

test('a device list that fails for some seconds costs none of many texts', async () => {
  const { office, boris, shown, readable, faults, pass } = await backlog(1400);
  // The intercept reads this variable on each request, so setting it again below starts a second
  // outage without a new intercept.
  let end = Date.now() + 12_000;
  office.intercept = (path) => {
    if (path === 'devices' && Date.now() < end) throw refused();
    return undefined;
  };
  await pass(60_000, () => readable() === 1400);
  assert.deepEqual([readable(), faults.length], [1400, 0]);
  assert.deepEqual(
    [...shown.values()],
    Array.from({ length: 1400 }, (_, i) => `${i}`),
    'in the order in which they were written',
  );

  const clara = await office.device('clara:x.org');
  const laptop = await office.device(ANNA, { deviceId: 'laptop' });
  boris.ek.sharedTo[`${clara.userId}|former`] = { key: Date.now() };
  for (const next of [clara, laptop]) {
    for (let i = 0; i < 1400; i++)
      await next.sendTextWithId(BORIS, `${next.deviceId}${i}`, `${i}`.padEnd(3000));
    const later: string[] = [];
    // A list instead of a Map: a text that showed first as an error and then as text would take
    // two places and fail the comparison.
    boris.link.onEvent = (event) => void later.push(event.kind === 'text' ? event.text.trim() : 'error');
    end = Date.now() + 8000;
    boris.link.leaveToInbox();
    await pass(60_000, () => later.length === 1400);
    assert.deepEqual(later, [...shown.values()], 'nor does the next one');
  }
});

test('when the device that shared the key is gone, another one is asked in time', async () => {
  const { office, anna, tablet, boris, feed, row, readable, faults, pass } = await backlog(2500);
  anna.epoch.isBackupKnown = true;
  // The tablet takes over Anna's keys from her backup, so it can answer for texts that it did not
  // write.
  tablet.epoch.mergeBackup({ ekBackup: anna.epoch.backupBlob() });
  const account = office.accounts.get(ANNA);
  account?.devices.delete('d1');
  await tablet.publishDeviceManifest();
  const answer = (client: TarveskClient): void => {
    office.intercept = (path, body) => {
      if (path !== 'send' || body.to !== ANNA || body.kind !== 'ek-request') return undefined;
      // Taken before the answer starts, so that only the rows which the answer adds are pushed
      // live. The request itself is reported as delivered without waiting for them.
      const before = feed().length;
      void client.epoch.answerPeer(BORIS, 'd1', body.req).then(() => {
        for (let i = before; i < feed().length; i++) push(boris, { type: 'message', ...row(i) });
      });
      return { delivered: true };
    };
  };
  answer(tablet);
  await pass(120_000, () => readable() === 2500);
  assert.deepEqual([readable(), faults.length], [2500, 0]);
});

test('texts whose key never comes are shown as unreadable, and hold up nobody for long', async () => {
  const { office, boris, shown, readable, faults, pass } = await backlog(1300);
  office.accounts.get(ANNA)?.devices.delete('d1');
  const clara = await office.device('clara:x.org');
  // The old handler is passed in before the assignment replaces it, and still records Anna's
  // messages; it ignores Clara's, which are added here under their text.
  boris.link.onEvent = ((tell) => (event) => {
    if (event.from === clara.userId && event.kind === 'text') shown.set(event.text, event.text);
    return tell?.(event);
  })(boris.link.onEvent);
  await clara.sendTextWithId(BORIS, 'clara', 'привет');
  await pass(25_000, () => shown.has('привет'));
  assert.equal(readable(), 1);
  // Each of Anna's 1300 texts is either shown as an error or still waiting with its ek; Clara's
  // makes 1301.
  const known = () => shown.size + [...boris.epoch.waiting].filter(({ env }) => env.ek).length;
  await pass(30_000, () => known() === 1301);
  assert.equal(known(), 1301, 'none is dropped without a word');
  assert.equal(faults.length, 0);
});

test('a silent homeserver that names many senders holds up texts of others for twenty seconds at most', async () => {
  const { office, boris, feed, shown, pass } = await backlog(1);
  const share = feed()[0];
  // Copies of one envelope under 1100 different senders, all ahead of Clara's text in the feed.
  for (let n = 0; n < 1100; n++)
    feed().push({ ...share, from: `u${n}:evil.org`, msgId: `s${n}` } as ReceivedEnvelope);
  const clara = await office.device('clara:z.org');
  await clara.sendTextWithId(BORIS, 'clara', 'привет');
  boris.link.onEvent = (event) => void (event.kind === 'text' && shown.set(event.text, event.from ?? ''));
  const { deviceList } = boris;
  let asked = 0;
  boris.deviceList = (userId, options) => {
    if (userId === clara.userId) return deviceList(userId, options);
    asked++;
    // The promise never settles, so a question about any sender but Clara gets neither a list nor
    // an error.
    return new Promise(() => {});
  };
  await pass(25_000, () => shown.has('привет'));
  assert.deepEqual([...shown], [['привет', clara.userId]]);
  assert.ok(asked < 5, `${asked} questions at once`);
});

test('a silent homeserver whose users have shown each own device another root holds up no text of others', async () => {
  const { office, boris, shown, pass } = await backlog(1);
  const key = { id: '0'.repeat(32), key: 'ab'.repeat(32), root: 'as the tablet saw it' };
  // For each of these users the device list and the key name different roots, so the two disagree
  // before any text is read.
  for (let n = 0; n < 100; n++) {
    boris.devices.meet(`u${n}:evil.org`, 'as the phone saw it');
    boris.epoch.addPeer(`u${n}:evil.org`, [key], 'device');
  }
  const { deviceList } = boris;
  boris.deviceList = (userId, options) =>
    userId.endsWith('evil.org') ? new Promise(() => {}) : deviceList(userId, options);
  // Anna's list is refused as well for these 15 seconds, so her text has to wait alongside the
  // questions that never end.
  office.intercept = withoutDevices;
  await pass(15_000, () => false);
  assert.equal(shown.size, 0);
  office.intercept = () => undefined;
  await pass(60_000, () => shown.size === 1);
  assert.deepEqual([...shown.values()], ['0']);
});
