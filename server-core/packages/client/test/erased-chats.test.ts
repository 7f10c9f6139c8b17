/*
 * Exercises how a client forgets a chat up to a mark, a position `seq` and a time `at` kept per
 * peer in `purged`. Some tests question a bare client; the others attach devices to a PostOffice,
 * where `intercept` answers requests in the homeserver's place and `office.events` holds what a
 * device told its host. Where clocks matter, `nowMs` is replaced before the call that reads it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { type ClientEvent, TarveskClient } from '@tarvesk/client/inside';
import type { ReceivedEnvelope } from '../src/client/types/envelope.ts';
import { PostOffice, refused, until } from './support/post-office.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';
const DAY = 86_400_000;

const text = (more: object): ClientEvent => ({ kind: 'text', from: BORIS, text: '', ...more });

test('a mark hides what was written before it, by position where there is one and else by time', () => {
  const client = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x.test:1' });
  client.purged.set(BORIS, { seq: 500, at: 1000 });
  // Seq 0 means a time without a position. An event with a seq then passes (seq 5, sts 10), while
  // one without is measured by time, so sts 10 is hidden.
  client.purged.set('unconfirmed:y.org', { seq: 0, at: 1000 });
  // Both bounds are inclusive: seq 500 and sts 1000 are hidden, 501 and 1001 are not. Room events
  // are exempt, sync-read is matched by `peer` rather than sender, and a conv-purge passes even at
  // the mark itself.
  const cases: [ClientEvent, boolean][] = [
    [text({ seq: 500, sts: 2000 }), true],
    [text({ seq: 501, sts: 10 }), false],
    [text({ sts: 1000 }), true],
    [text({ sts: 1001 }), false],
    [text({ seq: 5, roomId: '!r:x.org' }), false],
    [text({ from: 'carol:x.org', seq: 5 }), false],
    [text({ from: 'unconfirmed:y.org', seq: 5, sts: 10 }), false],
    [text({ from: 'unconfirmed:y.org', sts: 10 }), true],
    [{ kind: 'sync-read', peer: BORIS, readAt: 0, from: ANNA, seq: 5 }, true],
    [{ kind: 'conv-purge', peer: BORIS, msgIds: [], mediaIds: [], self: true, seq: 500 }, false],
  ];
  for (const [event, isHidden] of cases) {
    assert.equal(client.isPurgedEvent(event), isHidden, JSON.stringify(event));
  }

  const now = client.nowMs();
  client.dmRetention = { 'carol:x.org': { ttl: '1d', owner: null, at: 0 } };
  // Unlike for events, a mark without a position judges a row by time even if the row has a seq:
  // seq 9 is refused at 1000 and allowed at 1001. Carol has no mark, but her one-day period
  // refuses a row two days old.
  for (const [thread, ts, seq, mayStay] of [
    [BORIS, 2000, 500, false],
    [BORIS, 10, 501, true],
    [BORIS, 1000, 0, false],
    ['carol:x.org', now - 2 * DAY, 7, false],
    ['carol:x.org', now - DAY / 2, 7, true],
    [ANNA, 1, 1, true],
    ['unconfirmed:y.org', 1000, 9, false],
    ['unconfirmed:y.org', 1001, 9, true],
  ] as const) {
    assert.equal(client.isRestorable(thread, ts, seq), mayStay, `${thread} ${ts} ${seq}`);
  }
  // The fourth argument overrides the mark, which would otherwise refuse seq 5.
  assert.equal(client.isRestorable(BORIS, 10, 5, true), true);
});

test("the homeserver's marks are told once", async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  office.intercept = (path) =>
    path === 'purges' ? { purges: [{ peer: BORIS, seq: 900, at: 5 }, { seq: 1 }] } : undefined;
  anna.purged.set(BORIS, { seq: 800, at: 9 });
  for (const _ of [1, 2]) assert.equal(await anna.loadPurges(), true);
  // Each half of the mark grows on its own: position 900 comes from the homeserver, time 9 from
  // the device.
  assert.deepEqual(anna.purged.get(BORIS), { seq: 900, at: 9 });
  assert.deepEqual(
    office.events.get(anna)?.map((event) => [event.kind, event.seq, 'fromMark' in event]),
    [['conv-purge', 900, true]],
  );
  assert.deepEqual(anna.serializeState().purged, { [BORIS]: { seq: 900, at: 9 } });
});

test('what is written after a chat was erased stays, though the clock is behind the homeserver', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const now = anna.nowMs();
  const mark = { peer: BORIS, seq: 5, at: now + 30_000 };
  office.intercept = (path) => {
    if (path === 'purges') return { purges: [mark] };
    return path === 'conversation/delete' ? mark : { messages: [] };
  };
  anna.nowMs = () => now;
  await anna.wipeConversation(BORIS);
  anna.nowMs = () => now + 10_000;
  // The same mark comes back twice while the device's clock shows now + 10 s. Neither that time
  // nor the homeserver's now + 30 s may replace the time of the wipe, or the row at now + 5 s
  // would be refused.
  await anna.applyPurge(mark);
  await anna.loadPurges();
  assert.deepEqual(
    [now, now + 5000].map((ts) => anna.isRestorable(BORIS, ts)),
    [false, true],
  );
});

test('what is written while its chat is being erased stays, and goes out after that', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  await office.device(BORIS);
  const now = anna.nowMs();
  const slow = Promise.withResolvers<void>();
  const post = anna._post;
  // The deletion is held before it reaches the office, so a send that did not wait for it would
  // come first in `asked`.
  anna._post = async (path, ...more) => {
    if (path.endsWith('conversation/delete')) await slow.promise;
    return post(path, ...more);
  };
  const asked: string[] = [];
  office.intercept = (path) => {
    if (['conversation/delete', 'send'].includes(path)) asked.push(path);
    return path === 'conversation/delete' ? { seq: 5, at: now + 5000 } : undefined;
  };
  anna.nowMs = () => now;
  const erased = anna.wipeConversation(BORIS);
  // The mark has to keep the time at which the wipe began. With the reply's now + 5000 the row at
  // now + 1000 would be lost.
  anna.nowMs = () => now + 5000;
  const sent = anna.send(BORIS, 'снова');
  await pause(50);
  slow.resolve();
  await Promise.all([erased, sent]);
  assert.deepEqual(asked.slice(0, 2), ['conversation/delete', 'send']);
  assert.deepEqual(
    [now, now + 1000].map((ts) => anna.isRestorable(BORIS, ts)),
    [false, true],
  );
});

test('a device whose question for the marks fails asks again when it connects next', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  let asked = 0;
  office.intercept = (path) => {
    if (path === 'purges' && ++asked === 1) throw refused(503);
    return { purges: [{ peer: BORIS, seq: 7, at: 7 }] };
  };
  // The first call survives the 503, the second asks again and succeeds, and the third has no need
  // to ask: two questions for three calls.
  for (const _ of [1, 2, 3]) await anna.link.prepareLogin();
  assert.deepEqual([asked, anna.purged.get(BORIS)?.seq], [2, 7]);
});

test('what waits for its key is forgotten with the chat, unless it was written later', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  // Puts a message into both waiting places under separate ids, so that a leftover shows which
  // place kept it. The seq doubles as the server time.
  const wait = (msgId: string, seq: number) => {
    const env: ReceivedEnvelope = { type: 'message', from: BORIS, to: ANNA, msgId, ek: { id: '00000000' } };
    const late = { ...env, msgId: `${msgId} soon` };
    anna.delivery.keepUndecrypted({ env: late, isEdit: false, seq, srvAt: seq });
    anna.epoch.park(env, seq, seq);
  };
  const waiting = () =>
    [...anna.delivery.undecrypted.values(), ...anna.epoch.waiting].map(({ env }) => env.msgId);
  wait('old', 5);
  wait('new', 6);
  anna.repair.noteLost(BORIS, 'old');
  anna.repair.noteLost(BORIS, 'new');
  const failed = { from: BORIS, peer: BORIS, at: 5, seq: 5 };
  const unhandled = [text({ seq: 5, at: 5 }), { ...failed, kind: 'conv-purge' } as ClientEvent];
  anna.unhandled = unhandled;
  office.intercept = (path) => (path === 'history' ? { messages: [] } : undefined);
  const erased = { peer: BORIS, seq: 5, at: 5 };
  // The message 'on its way' arrives below with seq 7, past the mark at 5, so its position would
  // let it through. Being listed here is what keeps it from the host.
  const lists = { msgIds: ['old', 'on its way'], mediaIds: [] };
  anna.delivery.emit({ kind: 'conv-purge', ...erased, ...lists, self: false });
  await anna.applyPurge(erased);
  anna.delivery.emit(text({ msgId: 'on its way', seq: 7, at: 7 }));
  assert.deepEqual(
    office.events.get(anna)?.map(({ kind }) => kind),
    ['conv-purge'],
  );
  assert.deepEqual(anna.unhandled, unhandled.slice(1), 'the host has yet to erase the chat');
  assert.deepEqual(waiting(), ['new soon', 'new']);
  assert.deepEqual([...(anna._lost.get(BORIS)?.keys() ?? [])], ['new']);

  // A wipe by this device also takes what lies past the earlier mark.
  await anna.wipeConversation(BORIS);
  assert.deepEqual(waiting(), []);
  assert.equal(anna._lost.has(BORIS), false);
});

test('a deletion that the homeserver did not take is reported, and takes no later rows', async () => {
  const office = new PostOffice();
  const anna = await office.device(ANNA);
  const deleted: unknown[] = [];
  office.intercept = (path, { seqs }) => {
    // A request without `seqs` is for the whole chat and is refused; one with `seqs` names single
    // rows and is recorded.
    if (path === 'conversation/delete' && !seqs) throw refused(503);
    if (path === 'conversation/delete') deleted.push(seqs);
    if (path !== 'history') return undefined;
    const envelope = { from: BORIS, to: ANNA };
    const later = Date.now() + DAY;
    return {
      messages: [
        { seq: 2, at: later, envelope },
        { seq: 1, at: 1, envelope },
      ],
    };
  };
  assert.deepEqual(await anna.wipeConversation(ANNA), { error: 'нет пира' });
  assert.match(String((await anna.wipeConversation(BORIS)).error), /503/);
  assert.equal(anna.purged.get(BORIS)?.seq, 0);
  // The rows are deleted by number after the call has returned, hence the wait. Row 2 is dated a
  // day ahead, later than the mark, so row 1 alone is named.
  await until(() => deleted.length > 0);
  assert.deepEqual(deleted, [[1]]);
});

test('the periods of thousands of strangers are told once after each start, and hold up nothing', async () => {
  const client = new TarveskClient({ name: 'Анна', userId: 'anna:x.org', baseUrl: 'http://x.org' });
  const told: ClientEvent[] = [];
  client.link.onEvent = (event) => void told.push(event);
  const retention = Array.from({ length: 10_000 }, (_, n) => ({ peer: `u${n}:y.org`, ttl: '1d', at: 1 }));
  client._get = async () => ({ retention });
  // The saved state has the same periods already.
  client.dmRetention = Object.fromEntries(
    retention.map(({ peer, ttl, at }) => [peer, { ttl, at, owner: null }]),
  );
  const from = performance.now();
  // The first pass tells each period although the saved state already equals it, and the second
  // tells none: 10,000 events, not zero or 20,000.
  for (const _ of [1, 2]) await client.loadDmRetention();
  assert.equal(told.length, retention.length);
  assert.ok(performance.now() - from < 5000);
});
