import assert from 'node:assert/strict';
import { createServer, type RequestListener } from 'node:http';
import { after, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { TarveskClient } from '@tarvesk/client/inside';
import { mayPassLater } from '@tarvesk/wire';
import { freePort, listen } from '../../../../tests/ports.ts';
import { enterSession } from '../src/client/account/login.ts';

type Reply = Parameters<RequestListener>[1];

const json =
  (status: number, body: object, headers = {}) =>
  (res: Reply) =>
    res.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));

const dateAhead = (ms: number): string => new Date(Date.now() + ms).toUTCString();

const ROUTES: Record<string, (res: Reply) => unknown> = {
  '/fine': json(200, { ok: true }),
  '/gone': json(410, { error: 'Этот аккаунт удалён', code: 'user-deleted', deletedAt: 5 }),
  '/sign-in-page': (res) => res.writeHead(200).end('<html>'),
  '/page-not-found': (res) => res.writeHead(404).end('<html>'),
  '/back-soon': (res) => res.writeHead(503).end('<html>'),
  '/signed-out': json(401, { error: 'Нужен токен' }),
  '/new-token': (res) =>
    ROUTES[res.req.headers.authorization === 'Bearer new' ? '/fine' : '/signed-out']?.(res),
  '/stalled-head': () => {},
  '/stalled-body': (res) => res.writeHead(200).write('{"ok":'),
  '/broken-body': (res) => res.writeHead(200).write('{"ok":', () => res.destroy()),
  '/half-a-minute-ahead': (res) => json(200, {}, { date: dateAhead(30_000) })(res),
  '/ahead': (res) => json(200, {}, { date: dateAhead(300_000) })(res),
};

const NOWHERE = json(404, {});
const server = createServer((req, res) => (ROUTES[req.url ?? ''] ?? NOWHERE)(res));
const port = await listen(server);
after(() => {
  server.closeAllConnections();
  server.close();
});

const newClient = () =>
  new TarveskClient({ name: 'a', userId: 'a:x.org', baseUrl: `http://127.0.0.1:${port}` });

test('a refusal carries the status, the code and the text of the homeserver', async () => {
  const client = newClient();
  await assert.rejects(client._get('/gone'), {
    message: 'Этот аккаунт удалён',
    status: 410,
    code: 'user-deleted',
    deletedAt: 5,
  });
});

test('every failure has a code, by its status where the homeserver names none', async () => {
  const gone = new TarveskClient({
    name: 'a',
    userId: 'a:x.org',
    baseUrl: `http://127.0.0.1:${await freePort()}`,
  });
  for (const [client, path, code] of [
    [newClient(), '/signed-out', 'unauthorized'],
    [newClient(), '/back-soon', 'offline'],
    [newClient(), '/broken-body', 'offline'],
    [newClient(), '/sign-in-page', 'offline'],
    [gone, '/fine', 'offline'],
  ] as const)
    await assert.rejects(client._get(path), { code }, path);
});

test('a web page is neither an answer nor a final refusal', async () => {
  for (const path of ['/sign-in-page', '/page-not-found', '/back-soon']) {
    await assert.rejects(newClient()._post(path, {}), mayPassLater, path);
  }
});

for (const path of ['/stalled-head', '/stalled-body']) {
  test(`${path}: the request ends by its time-out`, async () => {
    const client = newClient();
    client.net.timeoutMs = () => 40;
    const expected = { message: 'Сервер не ответил вовремя', code: 'timeout', timeout: 40 };
    await assert.rejects(client._get(path), expected);
  });
}

test('a platform without streams reads replies too', async () => {
  const client = newClient();
  client.net.countedFetch = () => async (url, options) => {
    const response = await fetch(url, options);
    return Object.defineProperty(response, 'body', { value: undefined });
  };
  assert.deepEqual(await client._get('/fine'), { ok: true });
});

test('a reply that breaks off is no success', async () => {
  await assert.rejects(newClient()._get('/broken-body'));
});

test('the time-out grows with the body and doubles after each silence', async () => {
  const client = newClient();
  assert.equal(client.net.timeoutMs(), 10_000);
  assert.equal(client.net.timeoutMs(8193), 12_000);

  const limits: unknown[] = [];
  const { timeoutMs } = client.net;
  client.net.timeoutMs = () => {
    limits.push(timeoutMs());
    return 1;
  };
  const silent = { ask: () => new Promise(() => {}) };
  const expired = () => assert.rejects(client.net.answerTo(silent), { code: 'timeout' });
  for (let i = 0; i < 5; i++) await expired();
  assert.deepEqual(limits, [10_000, 20_000, 40_000, 80_000, 90_000]);

  client.net.timeoutMs = timeoutMs;
  await client._get('/fine');
  assert.equal(client.net.timeoutMs(), 10_000);

  client.net.timeoutMs = () => 1;
  await Promise.all([expired(), expired(), expired()]);
  client.net.timeoutMs = timeoutMs;
  assert.equal(client.net.timeoutMs(), 20_000, 'one silence, however many requests it ended');
});

test('what may be repeated is asked once more on a doubtful line, and again once a new link stands', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: 1 });
  t.mock.method(performance, 'now', () => Date.now());
  const send = '/_tarvesk/client/v1/send';
  for (const [path, linkAt, expected] of [
    [send, null, [0, 6000]],
    // The link goes on while kept connections have died.
    [send, 0, [0, 6000]],
    [send, 8000, [0, 6000, 12_000]],
    ['/_tarvesk/client/v1/room/create', 8000, [0]],
  ] as const) {
    const client = newClient();
    // What other silences have taught.
    client.net.timeoutBaseMs = 90_000;
    const start = Date.now();
    const asked: number[] = [];
    client.net.countedFetch = () => () => {
      asked.push(Date.now() - start);
      return asked.length === 3 ? Promise.resolve(Response.json({ delivered: true })) : new Promise(() => {});
    };
    let endedAt = 0;
    const ended = () => {
      endedAt = Date.now() - start;
    };
    client._post(path, {}).then(ended, ended);
    for (let ms = 0; ms < 30_000; ms += 500) {
      if (ms === linkAt) {
        client.link.openedAt = Date.now();
        client.net.settleTimeout();
      }
      t.mock.timers.tick(500);
      await turn();
    }
    assert.deepEqual(asked, expected);
    assert.equal(
      endedAt,
      linkAt ? (expected.length === 3 ? 12_000 : 19_500) : 0,
      'no longer than on a good line',
    );
  }
});

test('answers that came while the phone slept count, but tell nothing about the line or the time', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const client = newClient();
  const { promise, resolve } = Promise.withResolvers<void>();
  const headers = { date: dateAhead(0) };
  client.net.countedFetch = () => () => promise.then(() => Response.json({ ok: true }, { headers }));
  const sent = [1, 2].map(() => client._post('/_tarvesk/client/v1/room/create', {}));
  for (const clock of [performance, Date]) {
    const wokeAt = clock.now() + 100_000;
    t.mock.method(clock, 'now', () => wokeAt);
  }
  t.mock.timers.tick(1500);
  resolve();
  assert.deepEqual(await Promise.all(sent), [{ ok: true }, { ok: true }]);
  assert.deepEqual([client.net.rttMs, client.clockSkewMs()], [undefined, 0]);
});

test('a lost session is reported once, and only to a client that had one', async () => {
  const client = newClient();
  const events: unknown[] = [];
  client.onAuthLost = async ({ kind }) => {
    events.push(kind);
    throw new Error('a host that fails must not end its process');
  };
  await assert.rejects(client._get('/signed-out'));
  client.token = 'aa';
  await assert.rejects(client._post('/signed-out', {}, false));
  assert.deepEqual(events, []);
  await assert.rejects(client._get('/signed-out'));
  await assert.rejects(client._get('/signed-out'));
  assert.deepEqual(events, ['session-revoked']);
  enterSession(client, { token: 'bb' }, 'known', 2);
  await assert.rejects(client._get('/signed-out'));
  assert.equal(events.length, 2, 'and so is the next one');
});

test('a host that listens only after its first requests hears all the same that the session is over', async () => {
  const client = newClient();
  client.token = 'aa';
  await assert.rejects(client._get('/signed-out'));
  const events: unknown[] = [];
  void client.connectRealtime(({ kind }) => events.push(kind));
  await assert.rejects(client._get('/signed-out'));
  client.disconnectRealtime();
  assert.deepEqual(events, ['session-revoked']);
});

test('what was on its way when the device got a new token goes out again with that', async () => {
  const client = newClient();
  client.token = 'old';
  const sent = client._post('/new-token', {});
  client.token = 'new';
  assert.deepEqual(await sent, { ok: true });
});

test('what a member of a group has not got yet waits for the next login', async () => {
  const client = newClient();
  client.token = 'aa';
  client.getRoom = async (id) => ({ id, type: 'group', members: ['b:x.org'] });
  client.rooms.sendToMember = async () => Number(await client._get('/signed-out'));
  await client.rooms.owe('!1:x.org', ['b:x.org'], { t: 'text', body: 'hello', msgId: 'm' });
  await client.rooms.sendOwed();
  assert.deepEqual(client.rooms.stillOwed('m'), ['b:x.org']);
});

test('a member who was away for days gets an edited message in its new form', async () => {
  const client = newClient();
  const sent: unknown[] = [];
  client.getRoom = async (id) => ({ id, type: 'group', members: ['b:x.org'] });
  client.rooms.sendToMember = async (_room, _user, inner) => sent.push(inner);
  const text = { t: 'text', body: 'old', msgId: 'm', sts: 5, preview: {} } as const;
  await client.rooms.owe('!1:x.org', ['b:x.org'], text);
  await client.rooms.owe('!1:x.org', ['b:x.org'], {
    t: 'text',
    body: 'new',
    msgId: 'm',
    editedAt: 9,
    edit: true,
  });
  // This device was off for longer than it tries.
  client.owed = client.owed.map((owed) => ({ ...owed, at: 0 }));
  await client.rooms.sendOwed();
  assert.deepEqual(sent[0], { t: 'text', body: 'new', msgId: 'm', sts: 5, editedAt: 9 });
});

test('only a clock that is minutes off is corrected', async () => {
  for (const [path, expected] of [
    ['/half-a-minute-ahead', 0],
    ['/ahead', 300_000],
  ] as const) {
    const client = newClient();
    for (const _ of [1, 2]) await client._get(path);
    assert.ok(Math.abs(client.nowMs() - Date.now() - expected) < 3000, path);
  }
});

test('texts keep their order while the clock of a device that is minutes off is corrected', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 600_000 });
  const { net, messages } = newClient();
  const heard = () => net.noteDate(new Response(null, { headers: { date: new Date(0).toUTCString() } }));
  heard();
  t.mock.timers.tick(900);
  const first = messages.stamps.of('first');
  // An answer of the same second, which was on its way for a while.
  t.mock.timers.tick(300);
  heard();
  assert.ok(messages.stamps.of('second') > first);
});

test('requests count as traffic with their headers', async () => {
  const client = newClient();
  await client._post('/fine', { a: 'ж' });
  assert.deepEqual(client.traffic.session, { rx: 200 + '{"ok":true}'.length, tx: 320 + 10 });
});
