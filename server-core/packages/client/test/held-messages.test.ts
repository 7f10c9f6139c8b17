import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { type Fields, fieldsOf, listOf } from '@tarvesk/wire';
import { newConnection } from '../src/client/realtime/connection.ts';
import type { ReceivedEnvelope } from '../src/client/types/envelope.ts';
import { PostOffice, refused } from './support/post-office.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';
const DAY = 86_400_000;

async function holding() {
  const office = new PostOffice();
  const held: Fields[] = [];
  office.intercept = (path, body) => {
    if (path !== 'schedule') return undefined;
    held.push(body);
    return { ok: true, id: body.id ?? 'id', at: body.at || Date.now() + 400 * DAY, mode: body.mode };
  };
  const [anna, boris] = [await office.device(ANNA), await office.device(BORIS)];
  /** What the homeserver does when the time has come. */
  const release = ({ envelopes }: Fields) => {
    for (const envelope of listOf(envelopes) as ReceivedEnvelope[]) {
      office.accounts.get(envelope.to)?.feed.push({ ...envelope, from: ANNA });
    }
  };
  return { office, held, anna, boris, release };
}

test('a time lock opens after years, on both sides', async (t) => {
  const { office, held, anna, boris, release } = await holding();
  const unlockAt = Date.now() + 14 * 365 * DAY;
  for (const [at, why] of [
    [Date.now() + 20_000, 'дата открытия должна быть в будущем'],
    [Date.now() + 16 * 365 * DAY, 'максимальный срок — 15 лет'],
  ] as const) {
    await assert.rejects(anna.sealTimeLock(BORIS, 'нет', at), { message: why });
  }
  const { msgId } = await anna.sealTimeLock(BORIS, 'потом', unlockAt);
  await boris.deviceList(ANNA);
  const [stub] = office.read(boris);
  assert.ok(stub?.kind === 'text' && stub.tl?.u === unlockAt && stub.text === '' && stub.msgId === msgId);

  // Both clients change their keys so often that only those of held messages are still kept.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  for (let i = 0; i < 100; i++) {
    t.mock.timers.tick(50 * DAY);
    await anna.send(BORIS, `${i}`);
    office.read(boris);
  }
  const state = structuredClone(anna.serializeState());
  const again = TarveskClient.fromState(state);
  assert.ok(state.ek.mine.length < 90);
  const [request] = held;
  assert.deepEqual([request?.id, request?.timelock], [`tl_${msgId}`, 1]);
  release(fieldsOf(request));
  const [opening] = office.read(boris);
  assert.deepEqual(opening?.kind === 'tl-open' && [opening.ref, opening.text, opening.msgId === msgId], [
    msgId,
    'потом',
    false,
  ]);
  const own = listOf(request?.envelopes).at(-1) as ReceivedEnvelope;
  const copy = again.inbound.decode({ ...own, from: ANNA });
  assert.ok(copy.kind === 'sync-sent' && copy.sched && copy.inner?.body === 'потом');
});

test('a time lock that cannot be kept shows the peer nothing, and leaves nothing to open', async () => {
  const { office, anna, boris } = await holding();
  const unlockAt = Date.now() + DAY;
  const asked: string[] = [];
  for (const broken of ['schedule', 'send']) {
    office.intercept = (path) => {
      if (path !== 'send') asked.push(path);
      if (path === broken) throw refused(500);
      return path.startsWith('schedule') ? { ok: true } : undefined;
    };
    await assert.rejects(anna.sealTimeLock(BORIS, 'потом', unlockAt), broken);
    assert.ok(!office.read(boris).some(({ kind }) => kind === 'text'), broken);
  }
  assert.equal(asked.at(-1), 'schedule/cancel');

  // The request that cancels the held text waits until there is a network.
  office.intercept = (path) => {
    if (path === 'schedule') return { ok: true };
    throw refused();
  };
  await assert.rejects(anna.sealTimeLock(BORIS, 'потом', unlockAt));
  const cancelled: unknown[] = [];
  office.intercept = (path, { id }) => {
    if (path !== 'schedule/cancel') return undefined;
    cancelled.push(id);
    return { ok: true };
  };
  await anna.duties.do('requests');
  assert.match(String(cancelled), /^tl_/);
});

test('an edit for somebody who cannot be reached says so', async () => {
  const { anna } = await holding();
  await anna.sendTextWithId(BORIS, 'm', 'раз');
  anna.messages.envelopesFor = async (_, { msgId = '' }) => ({ msgId, envs: [] });
  for (const [state, code] of [
    ['unreachable', 'server-unreachable'],
    ['user-deleted', 'user-deleted'],
  ] as const) {
    anna.peerState = async () => ({ state });
    await assert.rejects(anna.editText(BORIS, 'm', 'два'), { code });
  }
});

test('an edit waits as its message does', async () => {
  const { office, anna } = await holding();
  let isOnline = false;
  office.intercept = (path) => {
    if (path === 'send' && !isOnline) throw refused();
    return path === 'edit' ? {} : undefined;
  };
  const changes = [anna.sendTextWithId, anna.editText];
  for (const change of changes) await assert.rejects(change(BORIS, 'm', 'слова'), { code: 'offline' });
  isOnline = true;
  for (const change of changes) await change(BORIS, 'm', 'слова');

  const withoutDevice = await office.device('cleo:x.org', { deviceId: '' });
  await withoutDevice.sendTextWithId(BORIS, 'n', 'слова');
  await withoutDevice.editText(BORIS, 'n', 'другие');
});

test('texts can be held for the next minutes though the clock of the device is hours ahead', async () => {
  const { held, anna } = await holding();
  anna.skewMs = -6 * 3_600_000;
  await anna.scheduleText(BORIS, 'скоро', { at: anna.nowMs() + 3000 });
  await anna.sealTimeLock(BORIS, 'потом', anna.nowMs() + 120_000);
  assert.equal(held.length, 2);
});

test('a held text is listed under the name that it was written to', async () => {
  const { office, held, anna } = await holding();
  const vera = 'vera:x.org';
  await office.device(vera);
  const ids = [];
  for (const peer of [BORIS, vera])
    ids.push((await anna.scheduleText(peer, `для ${peer}`, { at: anna.nowMs() + DAY })).msgId);
  const [first, second] = held;
  await anna.syncDraft(BORIS, 'лучше не');
  const draft = office.accounts.get(ANNA)?.feed.at(-1);
  office.intercept = (path) =>
    path === 'scheduled'
      ? {
          items: [
            { ...first, selfBlob: second?.selfBlob },
            { ...second, selfBlob: first?.selfBlob },
            { ...first, msgId: 'draft', selfBlob: draft?.selfsync },
          ],
        }
      : undefined;
  assert.deepEqual(
    (await anna.listScheduled()).map(({ peer, msgId, text }) => [peer, msgId, text]),
    [
      [vera, ids[1], `для ${vera}`],
      [BORIS, ids[0], `для ${BORIS}`],
      [BORIS, 'draft', ''],
    ],
  );
});

test('what goes out when the peer comes online has the time at which it goes out', async () => {
  const { office, held, anna, boris, release } = await holding();
  const past = anna.scheduleText(BORIS, 'вчера', { at: Date.now() - 1 });
  await assert.rejects(past, { message: 'время отправки должно быть в будущем' });
  const { at } = await anna.scheduleText(BORIS, 'как придёшь', { mode: 'online' });
  assert.ok(at > Date.now() + 399 * DAY);
  assert.deepEqual([held.length, held[0]?.at], [1, 0]);
  await boris.deviceList(ANNA);
  release(fieldsOf(held[0]));
  const [text] = office.read(boris);
  assert.ok(text?.kind === 'text' && text.text === 'как придёшь' && text.sts === null);
});

test('a text that was scheduled once more after a lost answer goes out once', async () => {
  const { office, anna } = await holding();
  const waiting = new Map<unknown, unknown>();
  let isOnline = true;
  office.intercept = (path, { id, msgId }) => {
    if (path.startsWith('schedule') && !isOnline) throw refused();
    if (path === 'schedule/cancel') return { ok: waiting.delete(id) };
    if (path !== 'schedule') return undefined;
    waiting.set(id, msgId);
    isOnline = false;
    throw refused();
  };
  const options = { at: Date.now() + DAY, msgId: 'm1' };
  await assert.rejects(anna.scheduleText(BORIS, 'завтра', options));
  assert.equal(waiting.size, 1);
  isOnline = true;
  await anna.duties.do('requests');
  assert.equal(waiting.size, 0);
});

test('a full request of large records goes in parts, and records that are too large stay out', async () => {
  const { office, anna } = await holding();
  const sizes: number[] = [];
  office.intercept = (path, { items }) => {
    if (path !== 'archive/put') return undefined;
    sizes.push(listOf(items).length);
    return { stored: listOf(items).length };
  };
  const item = (length: number, n = 0) => ({ chat: BORIS, msgId: `${n}`, at: n, rec: 'x'.repeat(length) });
  assert.equal(await anna.archivePut(Array.from({ length: 450 }, (_, n) => item(1, n))), 450);
  const large = Array.from({ length: 150 }, (_, n) => item(110_000, n));
  assert.equal(await anna.archivePut([item(300_000), ...large]), 150);
  assert.deepEqual(sizes.slice(0, 3), [200, 200, 50]);
  assert.equal(sizes.length, 5);
});

test('a homeserver without link cards is asked once in each connection', async () => {
  const { office, anna } = await holding();
  office.intercept = (path) => {
    if (path === 'link-preview') throw refused(office.paths.length > 2 ? 404 : 429);
    return undefined;
  };
  office.paths.length = 0;
  for (let i = 0; i < 5; i++) assert.equal(await anna.linkPreview('https://a.test'), null);
  assert.equal(office.paths.length, 3);
  anna.link.connection = newConnection();
  await anna.linkPreview('https://a.test');
  assert.equal(office.paths.length, 4);
});

test('the progress of a delivery says only what the report knows', () => {
  const report = { v: 2, devices: ['a', 'b'], gaps: { m: [] }, acked: { m: ['a'] }, legacy: ['b'] };
  const devList = { a: { label: 'Phone', kind: 'phone' } };
  for (const [given, expected] of [
    [report, { total: 2, done: 1, gap: [], legacy: 1, complete: true, confirmed: true }],
    [
      { ...report, legacy: [] },
      { total: 2, done: 1, gap: [], legacy: 0, complete: false, confirmed: true },
    ],
    [
      { devices: ['a', 'b'], gaps: { m: ['b'] } },
      { total: 2, done: 1, gap: ['b'], legacy: 0, complete: false, confirmed: false },
    ],
    [
      { ...report, purged: ['m'] },
      { total: 2, done: 2, gap: [], legacy: 0, complete: true, purged: true },
    ],
    [{ ...report, gaps: {} }, null],
  ] as const) {
    assert.deepEqual(TarveskClient.devProgress(given, 'm'), expected);
  }
  assert.deepEqual(TarveskClient.devProgress({ ...report, devList }, 'm')?.list, [
    { label: 'Phone', sub: '', kind: 'phone', state: 'ok' },
    { label: '—', sub: '', kind: 'computer', state: 'legacy' },
  ]);
});
