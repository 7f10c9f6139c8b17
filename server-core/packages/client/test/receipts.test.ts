import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { TarveskClient } from '@tarvesk/client/inside';
import type { Fields } from '@tarvesk/wire';
import { EVENTS } from '../src/client/delivery/records.ts';
import type { ClientEvent } from '../src/client/types/events.ts';
import { PostOffice } from './support/post-office.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';

function device(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const client = new TarveskClient({ name: 'Анна', userId: ANNA, baseUrl: 'http://x', deviceId: 'd1' });
  const posted: Fields[] = [];
  const server = { online: true };
  client._post = async (_path, body) => {
    posted.push(body as Fields);
    if (!server.online) throw new Error('offline');
    return { ok: true };
  };
  return { client, posted, server, tick: (ms: number) => t.mock.timers.tick(ms) };
}

const ids = (count: number, name = 'm'): string[] => Array.from({ length: count }, (_, i) => `${name}${i}`);

test('reads within the delay travel together, and are reported once', async (t) => {
  const { client, posted, tick } = device(t);
  const calls = [
    client.markRead(BORIS, ['a', 'a']),
    client.markRead(BORIS, ['b']),
    client.markRead(BORIS, ['a']),
  ];
  tick(299);
  assert.equal(posted.length, 0);
  tick(1);
  assert.deepEqual(await Promise.all(calls), [{ ok: true }, { ok: true }, null]);
  assert.deepEqual(posted, [{ to: BORIS, msgIds: ['a', 'b'], status: 'read', dev: 'd1' }]);
  assert.equal(await client.markRead(BORIS, ['a', 'b']), null);

  const first = client.markRead(BORIS, ids(150));
  await Promise.all([first, client.markRead(BORIS, ids(200))]);
  assert.deepEqual(
    posted.slice(1).map(({ msgIds }) => msgIds),
    [ids(200)],
  );
});

for (const [name, report] of [
  ['a batch', (c) => c.markRead(BORIS, ['a'], { now: true })],
  [
    'a flush',
    (c) => {
      const read = c.markRead(BORIS, ['a']);
      return c.flushReads().then(() => read);
    },
  ],
] as const satisfies [string, (c: TarveskClient) => Promise<Fields | null>][]) {
  test(`${name} that failed is reported once the line is good`, async (t) => {
    const { client, posted, server } = device(t);
    client.persistHook = () => {};
    server.online = false;
    assert.equal(await report(client), null);
    server.online = true;
    assert.equal(await report(client), null);
    await client.duties.do('requests');
    assert.deepEqual(posted[0], posted.at(-1));
    assert.equal(posted.filter(({ status }) => status === 'read').length, 2);
  });
}

test('direct texts and voice messages are confirmed by themselves, in as few requests as the line bears', async (t) => {
  const { client, posted, server } = device(t);
  const text: ClientEvent = { kind: 'text', text: '', from: BORIS, msgId: 'm' };
  const att = { mediaId: '1', key: '', nonce: '' };
  const voice: ClientEvent = {
    kind: 'attachment',
    attachment: { ...att, voice: true },
    from: BORIS,
    msgId: 'v',
  };
  for (const event of [
    { ...text, from: ANNA },
    { ...text, roomId: '!12345678:x.org' },
    { ...text, error: 'нет сессии' },
    { ...text, msgId: null },
    { ...voice, attachment: att },
  ])
    client.messages.confirm(event);
  assert.equal(posted.length, 0);
  server.online = false;
  client.messages.confirm({ ...text, msgId: 'lost' });
  await turn();
  server.online = true;
  for (const event of [text, { ...text, msgId: 'n' }, voice]) client.messages.confirm(event);
  await turn();
  assert.deepEqual(
    posted.splice(0).map(({ msgIds }) => msgIds),
    [['lost'], ['lost', 'm'], ['n', 'v']],
  );

  client.delivery.isCaughtUp = false;
  for (const msgId of ids(900)) client.messages.confirm({ ...text, msgId });
  assert.equal(posted.length, 0);
  client.messages.flushConfirmations();
  client.messages.flushConfirmations();
  await turn();
  assert.deepEqual(
    posted.map(({ msgIds }) => Array.isArray(msgIds) && msgIds.length),
    [400, 400, 100],
  );
});

test('texts of an inbox that takes longer than the catch-up are confirmed together at its end', async (t) => {
  const { client, posted } = device(t);
  client.delivery.gaps.open('feed');
  client.delivery.isCaughtUp = true;
  for (const msgId of ids(300)) client.messages.confirm({ kind: 'text', text: '', from: BORIS, msgId });
  for (const msgId of ids(20))
    client.messages.confirm({ kind: 'text', text: '', from: `${msgId}:x.org`, msgId });
  assert.equal(posted.length, 0);
  client.delivery.gaps.close('feed', client.delivery.gaps.mark());
  assert.ok(posted.length < 10, 'what the user writes shares the line');
  for (let turns = 0; turns < 20 && posted.length < 21; turns++) await turn();
  assert.equal(posted.length, 21);
});

test('what was read during a catch-up is not called "received" afterwards', async (t) => {
  const { client, posted } = device(t);
  client.delivery.markConnecting();
  for (const msgId of ['a', 'b']) client.messages.confirm({ kind: 'text', text: '', from: BORIS, msgId });
  await client.markRead(BORIS, ['a'], { now: true });
  client.delivery.endCatchUp();
  assert.deepEqual(
    posted.map(({ msgIds, status }) => [msgIds, status]),
    [
      [['a'], 'read'],
      [['b'], 'received'],
    ],
  );
});

test('a homeserver says by a receipt how far a message got, and nothing else', (t) => {
  const { client } = device(t);
  const told = ['server', 'received', 'read', `${BORIS}: pay to my new account`].map((status) =>
    EVENTS.receipt({ from: BORIS, msgIds: ['m'], status }, client),
  );
  assert.deepEqual(
    told.map((event) => event.kind === 'receipt' && event.status),
    ['server', 'received', 'read', 'server'],
  );
});

test('an app that was closed before it told a sender tells him at the next start', async () => {
  const office = new PostOffice();
  const phone = await office.device(ANNA, { deviceId: 'phone' });
  phone.delivery.markConnecting();
  phone.messages.confirm({ kind: 'text', text: '', from: BORIS, msgId: 'a' });
  const opened = TarveskClient.fromState(structuredClone(phone.serializeState()));
  office.connect(opened);
  const told: unknown[] = [];
  office.intercept = (path, { msgIds }) => {
    if (path === 'receipt') told.push(msgIds);
    return { ok: true };
  };
  opened.delivery.markConnecting();
  opened.delivery.endCatchUp();
  assert.deepEqual(told, [['a']]);
});

test('a fresh login confirms nothing that the account had before', async () => {
  const office = new PostOffice();
  const boris = await office.device('boris:y.org');
  const phone = await office.device('anna:x.org', { deviceId: 'phone' });
  await boris.send('anna:x.org', 'старое');
  const tablet = await office.device('anna:x.org', { deviceId: 'tablet' });
  await phone.deviceList('boris:y.org');
  office.read(phone);
  tablet.ek.peers = phone.ek.peers;
  const feed = office.accounts.get('anna:x.org')?.feed ?? [];
  const rows = feed.map((envelope, i) => ({ envelope, seq: i + 1, at: 1 }));
  office.intercept = (path) => {
    if (path === 'inbox') return { head: rows.length, messages: [] };
    return path === 'history' ? { messages: rows } : undefined;
  };
  await tablet.link.prepareLogin();
  tablet.messages.flushConfirmations();
  assert.ok(office.events.get(tablet)?.some((event) => event.kind === 'text' && event.text === 'старое'));
  assert.ok(!office.paths.includes('receipt'));
});
