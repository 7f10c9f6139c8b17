import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { connect, createServer as listenTcp } from 'node:net';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { copyDatabase } from '@tarvesk/platform';
import { ensureOwnCert } from '@tarvesk/platform/tls-cert';
import { createServer } from '@tarvesk/server';
import { WebSocket } from 'ws';
import { emptyFolder } from '../../../../tests/folder.ts';
import { freePort, listen } from '../../../../tests/ports.ts';
import { JSON_FILE } from '../src/backups/json-list.ts';
import { restoreList } from '../src/backups/media-list.ts';
import { makeRoom } from '../src/rooms/index.ts';
import { INDEX_FILE, MediaIndex } from '../src/storage/index.ts';
import { queuedFor } from './store/reading.ts';

const ENTRY = new URL('../src/server.ts', import.meta.url).pathname;

async function start(t: TestContext, folder: string, domain = 'one.test', settings: object = {}) {
  const lines: string[] = [];
  const port = await freePort();
  const server = await createServer({
    domain,
    ports: [port],
    storePath: join(folder, 'store.json'),
    log: (line) => lines.push(line),
    ...settings,
  });
  t.after(async () => {
    server.closeAll();
    await server.closed;
  });
  const json = async (path: string, init?: RequestInit) => {
    const response = await fetch(`http://127.0.0.1:${port}${path}`, init);
    return { status: response.status, body: (await response.json()) as Record<string, unknown> };
  };
  return { server, lines, port, json };
}

test('two servers live in one process, end whole, and come back as themselves', async (t) => {
  const folder = emptyFolder(t);
  const [one, two] = await Promise.all([start(t, folder), start(t, emptyFolder(t), 'two.test')]);
  const identity = one.server.serverIdentity.edPubHex;
  assert.notEqual(identity, two.server.serverIdentity.edPubHex);
  assert.match(
    one.lines.at(-1) ?? '',
    /^\[homeserver one\.test v.+\] Запуск homeserver'а v.+слушает порты: \d+ · /,
  );

  const socket = new WebSocket(`ws://127.0.0.1:${one.port}/_tarvesk/ws`);
  await once(socket, 'close');
  one.server.closeAll();
  await one.server.closed;
  await assert.rejects(one.json('/health'));
  assert.equal((await two.json('/health')).status, 200);

  const again = await start(t, folder);
  assert.equal(again.server.serverIdentity.edPubHex, identity);
  assert.equal(again.server.adminCfg.udp?.nodeToken, one.server.adminCfg.udp?.nodeToken);
});

test('the saved settings of the administrator come before the configuration, and unreadable ones are kept', async (t) => {
  const folder = emptyFolder(t);
  const first = await start(t, folder);
  first.server.store._meta(
    'admin:cfg',
    JSON.stringify({
      domains: ['one.test', 'also.test'],
      historyRetention: '1mo',
      storageMaxBytes: 70_000_000,
      storagePaths: [join(folder, 'added'), join(ENTRY, 'disk that is gone')],
    }),
  );
  first.server.closeAll();
  await first.server.closed;

  const second = await start(t, folder);
  const { body } = await second.json('/_tarvesk/client/v1/config', { headers: { host: 'also.test:1' } });
  assert.deepEqual(
    [body.domain, body.domains, body.historyRetention],
    ['one.test', ['one.test', 'also.test'], '1mo'],
  );
  assert.match(second.lines.join(), /а не файл настроек: historyRetention/);
  assert.deepEqual(body.relayUrls, ['wss://one.test/_tarvesk/relay']);
  assert.equal(second.server.storage.maxBytes, 70_000_000);
  assert.deepEqual(second.server.storage.paths, [join(folder, 'media'), join(folder, 'added')]);
  second.server.closeAll();
  await second.server.closed;

  const moved = await start(t, folder, 'two.test');
  moved.server.closeAll();
  await moved.server.closed;
  const third = await start(t, folder, 'three.test');
  const { domains } = (await third.json('/_tarvesk/client/v1/config')).body;
  assert.deepEqual(domains, ['three.test', 'two.test', 'one.test', 'also.test'], 'people keep their names');
  third.server.store._meta('admin:cfg', '{"udp":');
  third.server.closeAll();
  await third.server.closed;

  const last = await start(t, folder);
  assert.equal(last.server.store._meta('admin:cfg:unreadable'), '{"udp":');
});

test('no file is forgotten, whatever becomes of the folders for files', async (t) => {
  const [folder, disk] = [emptyFolder(t), join(emptyFolder(t), 'disk')];
  const own = join(folder, 'media');
  const [list, former] = [join(own, INDEX_FILE), join(disk, JSON_FILE)];
  const stored: string[] = [];
  async function openWith(storagePaths: string[], isWhole = true): Promise<void> {
    const { server } = await start(t, folder, 'one.test', { storagePaths });
    for (const id of isWhole ? stored : []) {
      const file = await server.storage.openBlob(id);
      await (file ?? assert.fail(`${id}: ${storagePaths}`)).close();
    }
    stored.push(server.storage.putRaw(`file${stored.length}`, new Uint8Array(9)));
    // Copies the list of files, as each snapshot does.
    const { index, indexCopy } = server.storage;
    for (const to of [join(folder, 'copy'), indexCopy]) if (to) await copyDatabase(index.file, to);
    server.closeAll();
    await server.closed;
  }
  const lose = (file: string) => {
    for (const end of ['', '.previous']) rmSync(file + end, { force: true });
  };
  symlinkSync(own, join(folder, 'link'));
  for (const paths of [[own], [`${own}/`], [join(folder, 'link')], [disk, own]]) await openWith(paths);

  // Files that are stored while the disk is away are listed with the others once it is back.
  async function openWithoutDisk(): Promise<void> {
    renameSync(disk, `${disk}-away`);
    await openWith([own], false);
    renameSync(`${disk}-away`, disk);
    await openWith([disk, own]);
  }

  // Earlier releases had the list as text in the first folder for files, and have left an old one there.
  const last = new MediaIndex(list);
  writeFileSync(former, JSON.stringify(Object.fromEntries(last)));
  last.close();
  lose(list);
  lose(join(disk, INDEX_FILE));
  writeFileSync(join(own, JSON_FILE), '{}');
  await openWithoutDisk();
  await openWithoutDisk();

  // An operator's own copy of the server may have only the database and the folders for files.
  lose(list);
  await openWith([disk, own]);

  // Nothing is left of the list but the copy in a snapshot.
  for (const place of [own, disk]) for (const name of [INDEX_FILE, JSON_FILE]) lose(join(place, name));
  mkdirSync(join(folder, 'backups'));
  const copy = join(folder, 'backups', 'media-index-1.sqlite');
  renameSync(join(folder, 'copy'), copy);
  await openWithoutDisk();

  // The list lies on a disk of its own, which comes back while the server runs.
  renameSync(join(folder, 'copy'), copy);
  renameSync(own, `${own}-away`);
  const { server } = await start(t, folder, 'one.test', { storagePaths: [disk, own] });
  rmSync(own, { recursive: true });
  renameSync(`${own}-away`, own);
  server.closeAll();
  await server.closed;
  await openWith([disk, own]);

  // Files that were lost with the list are not counted as taking up room.
  rmSync(own, { recursive: true });
  rmSync(disk, { recursive: true });
  restoreList(copy, own, [own, disk], () => {});
  const left = new MediaIndex(list);
  assert.deepEqual([...new Set([...left].map(([, { path }]) => path))], [disk]);
  left.close();
});

test('after a change of domain people keep their names, and an administrator’s means nobody else', async (t) => {
  const folder = emptyFolder(t);
  const signUp = async ({ json }: Awaited<ReturnType<typeof start>>, userId: string) => {
    const headers = { 'content-type': 'application/json' };
    const body = JSON.stringify({ userId, password: 'password-1' });
    return (await json('/_tarvesk/client/v1/register', { method: 'POST', headers, body })).body.isAdmin;
  };
  const settings = { admins: ['Root', 'later'] };
  const first = await start(t, folder, 'first.test', settings);
  assert.equal(await signUp(first, 'root:first.test'), true);
  first.server.closeAll();
  await first.server.closed;

  const moved = await start(t, folder, 'moved.test', settings);
  assert.deepEqual((await moved.json('/_tarvesk/client/v1/config')).body.domains, [
    'moved.test',
    'first.test',
  ]);
  assert.equal(await signUp(moved, 'root:moved.test'), false);
  assert.equal(await signUp(moved, 'later:moved.test'), true);
  assert.match(moved.lines.join(), /администратор «root» — это root:first\.test;/);
  // Earlier releases didn't note whom the settings had named.
  moved.server.store._run`DELETE FROM meta WHERE k = 'admin:named'`;
  moved.server.closeAll();
  await moved.server.closed;

  const listed = { domains: ['moved.test'], admins: ['root:moved.test'] };
  const { server, json } = await start(t, folder, 'moved.test', listed);
  const { domains } = (await json('/_tarvesk/client/v1/config')).body;
  assert.deepEqual(domains, ['moved.test'], 'the former one may have a homeserver of its own');
  assert.deepEqual(server.store.listAdmins(), ['root:moved.test'], 'whom the settings name today');
  server.store.setAdmin('root:first.test', true);
  server.closeAll();
  await server.closed;
  const { server: last } = await start(t, folder, 'moved.test', { admins: [] });
  assert.deepEqual(
    last.store.listAdmins(),
    ['root:first.test'],
    'and whom another administrator has made one since',
  );
  // Earlier releases noted no names at all.
  last.store._run`DELETE FROM meta WHERE k = 'admin:names'`;
  // A group whose founder has left the server.
  last.store.createRoom(makeRoom({ type: 'group', creator: 'a:moved.test', domain: 'old.test', now: 1 }));
  last.closeAll();
  await last.closed;
  const third = await start(t, folder, 'third.test', settings);
  assert.equal(await signUp(third, 'root:third.test'), false);
  const served = (await third.json('/_tarvesk/client/v1/config')).body.domains as string[];
  assert.deepEqual(served.sort(), ['first.test', 'moved.test', 'old.test', 'third.test']);
});

test('the frame: bodies, groups and unknown routes get their specified answers', async (t) => {
  const { server, json, port } = await start(t, emptyFolder(t));
  const client = '/_tarvesk/client/v1/';
  const post = (body: string) => ({ method: 'POST', body });
  for (const [name, path, init, status, error] of [
    ['unknown route', `${client}nothing`, {}, 404, 'Неизвестный маршрут'],
    ['wrong method', `${client}register`, {}, 404, 'Неизвестный маршрут'],
    ['an address that is none', '//', {}, 400, 'Неверный адрес запроса'],
    ['no token', `${client}inbox`, {}, 401, 'Нужен токен'],
    [
      'a scheme in lower case',
      `${client}inbox`,
      { headers: { authorization: 'bearer x' } },
      401,
      'Нужен токен',
    ],
    ['a list instead of an object', `${client}login`, post('[1]'), 400, undefined],
    ['no JSON', `${client}login`, post('{'), 500, undefined],
    ['too large', `${client}login`, post(' '.repeat(25 * 1024 * 1024 + 1)), 500, 'Слишком большой запрос'],
    ['too many parts', `${client}login`, post(`[${'[],'.repeat(15_000)}[]]`), 500, 'Слишком большой запрос'],
    [
      'a long name deep inside',
      `${client}login`,
      post(JSON.stringify({ ct: 'c'.repeat(600), odd: [{ ['n'.repeat(600)]: 1 }] })),
      400,
      'Слишком длинное поле odd',
    ],
    ['an unsigned federation post', '/_tarvesk/federation/v1/nothing', post('{}'), 403, undefined],
    [
      'a federation post that is no object',
      '/_tarvesk/federation/v1/send',
      post('[]'),
      400,
      'нужен JSON-объект',
    ],
    ['an announcement without the token', '/_tarvesk/udp/announce', post('{'), 401, 'bad token'],
  ] as const) {
    const reply = await json(path, init);
    assert.equal(reply.status, status, name);
    assert.equal(typeof reply.body.error, 'string', name);
    if (error) assert.equal(reply.body.error, error, name);
  }

  const { take } = server;
  for (const [method, url, status] of [
    ['POST', '/_tarvesk/federation/v1/send', 403],
    ['GET', '/_tarvesk/federation/v1/profile', 404],
    ['POST', '/_tarvesk/federation/v1/../../client/v1/login', 404],
  ] as const) {
    const reply = await take({ method, url, from: 'deaddrop', ...(method === 'POST' && { body: '{}' }) });
    assert.equal(reply.status, status, `packet: ${method} ${url}`);
  }

  const stranger = connect(port, '127.0.0.1');
  stranger.write('GET /elsewhere HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n');
  await once(stranger.resume(), 'close');
});

test('a connection gets one answer at a time, and an ordinary one when it offers another protocol', async (t) => {
  const { port } = await start(t, emptyFolder(t));
  const health = 'GET /health HTTP/1.1\r\nHost: x\r\n';
  const last = `${health}Connection: close\r\n\r\n`;
  const user = '{"userId":"ann:one.test","password":"password-1"}';
  const slow = `POST /_tarvesk/client/v1/register HTTP/1.1\r\nHost: x\r\nContent-Length: ${user.length}\r\n\r\n${user}`;
  for (const [sent, statuses] of [
    [`${health}\r\n${last}`, ['200', '200']],
    [`${slow}${health}\r\n`, ['200', '429']],
    [`${health}Connection: Upgrade, close\r\nUpgrade: h2c\r\n\r\n`, ['200']],
  ] as const) {
    const caller = connect(port, '127.0.0.1');
    caller.write(sent);
    const answer = (await caller.toArray()).join('');
    assert.deepEqual(
      [...answer.matchAll(/HTTP\/1.1 (\d+)/g)].map(([, status]) => status),
      statuses,
    );
  }
});

test('ports over TLS and without, an impossible one skipped, and half-written TLS files stop none', async (t) => {
  const folder = emptyFolder(t);
  ensureOwnCert(folder);
  const [tlsPort, plainPort] = [await freePort(), await freePort()];
  const tls = { tlsCert: join(folder, 'cert.pem'), tlsKey: join(folder, 'key.pem'), tlsPorts: [tlsPort] };
  for (const scheme of ['wss', 'ws']) {
    const lines: string[] = [];
    const log = (line: string) => lines.push(line);
    const ports = [tlsPort, plainPort, 70_000];
    const server = await createServer({ ...tls, ports, storePath: join(folder, 'store.json'), log });
    const sockets = [`${scheme}://127.0.0.1:${tlsPort}`, `ws://127.0.0.1:${plainPort}`].map(
      (base) => new WebSocket(`${base}/_tarvesk/ws`, { rejectUnauthorized: false }),
    );
    const codes = await Promise.all(sockets.map(async (socket) => (await once(socket, 'close'))[0]));
    server.closeAll();
    await server.closed;
    assert.deepEqual(codes, [4001, 4001]);
    assert.ok(lines.some((line) => line.endsWith('порт :70000 пропущен: ERR_SOCKET_BAD_PORT')));
    assert.equal(lines.at(-1)?.includes(`${tlsPort}🔒`), scheme === 'wss');
    writeFileSync(tls.tlsCert, readFileSync(tls.tlsCert).subarray(0, 99));
  }
});

test('without a port the store stays open until the end, and throw-away servers share a folder', async (t) => {
  const home = process.cwd();
  process.chdir(emptyFolder(t));
  const servers = await Promise.all([1, 2].map(() => createServer({ ports: [], log() {} })));
  process.chdir(home);
  await nextTurn();
  for (const server of servers) {
    assert.deepEqual([server.boundPorts, server.server], [[], undefined]);
    assert.equal(server.store.hasAccount('ann:localhost'), false);
    server.closeAll();
    await server.closed;
  }
});

test('what another homeserver has not taken when this one ends goes out after the next start', async (t) => {
  const silent = listenTcp((socket) => void socket.on('error', () => {}).resume());
  const peerPort = await listen(silent);
  t.after(() => void silent.close());
  const folder = emptyFolder(t);
  const resolver = { 'far.test': `http://127.0.0.1:${peerPort}` };
  const { server, json } = await start(t, folder, 'one.test', { resolver, federationAllowPrivate: true });
  let token = '';
  const post = async (path: string, body: object) => {
    const headers = { authorization: `Bearer ${token}` };
    const init = { method: 'POST', headers, body: JSON.stringify(body) };
    return (await json(`/_tarvesk/client/v1/${path}`, init)).body;
  };
  token = String((await post('register', { userId: 'ann:one.test', authKey: 'ab'.repeat(32) })).token);
  const { id: roomId } = await post('rooms/create', { type: 'group', name: 'g' });
  assert.equal((await post('rooms/invite', { roomId, userId: 'bob:far.test' })).id, roomId);
  server.closeAll();
  await server.closed;
  const again = await start(t, folder);
  assert.deepEqual(again.server.store.waitingUsers(), [{ domain: 'far.test', user: '' }]);
});

test('what a server that started without the time gets until it has it is not taken for old', async (t) => {
  const folder = emptyFolder(t);
  let now = Date.parse('2027-03-01');
  const settings = { now: () => now };
  const before = await start(t, folder, 'one.test', settings);
  await before.server.condition.check();
  before.server.closeAll();
  await before.server.closed;

  now = Date.parse('2015-01-01');
  const { store, storage, pruneAll } = (await start(t, folder, 'one.test', settings)).server;
  const [ann, bob] = ['ann:one.test', 'bob:one.test'] as const;
  store.setDmRetention(ann, bob, { ttl: '1y', owner: ann });
  await storage.put('photo', { ciphertext: 'aa', owner: bob, dm: [ann, bob] });
  store.pushDeletion(ann, { peer: bob, msgId: 'x' });
  for (const set of ['2020-01-01', '2027-03-08']) {
    now = Date.parse(set);
    await pruneAll();
  }
  assert.equal(storage.has('photo'), true);
  assert.equal(queuedFor(store, 'deletion', ann).length, 1);
});

test('a request that never arrives whole does not keep a closed server', async (t) => {
  const { server, port } = await start(t, emptyFolder(t));
  const stuck = connect(port, '127.0.0.1').on('error', () => {});
  stuck.write('POST /_tarvesk/client/v1/login HTTP/1.1\r\nHost: x\r\nContent-Length: 9\r\n\r\n{');
  await once(server.server ?? assert.fail(), 'request');
  t.mock.timers.enable({ apis: ['setTimeout'] });
  server.closeAll();
  t.mock.timers.tick(5000);
  await server.closed;
  stuck.destroy();
});

test('a headless start that fails says why in one line and exits with 1', async (t) => {
  const folder = emptyFolder(t);
  const { port } = await start(t, folder);
  const broken = join(folder, 'broken.json');
  writeFileSync(broken, '{ "domain": ');
  const elsewhere = join(emptyFolder(t), 'store.json');

  const unready = join(emptyFolder(t), 'store.json');
  writeFileSync(unready, '{}');
  const lost = join(emptyFolder(t), 'store.sqlite');
  writeFileSync(lost, '');
  for (const path of [unready, lost])
    writeFileSync(join(dirname(path), 'server-identity.json'), '{"edPriv":');

  const closed = emptyFolder(t);
  mkdirSync(join(closed, '.lock'));

  const run = async (env: Record<string, string>, ...flags: string[]) => {
    const child = spawn(process.execPath, [...flags, ENTRY], {
      env: { ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let errors = '';
    child.stderr.on('data', (text) => {
      errors += text;
    });
    const [code] = await once(child, 'close');
    return { code, errors, last: errors.trim().split('\n').at(-1) ?? '' };
  };
  const results = await Promise.all([
    run({ TARVESK_CONFIG: broken, TARVESK_STORE: elsewhere }),
    run({ TARVESK_STORE: join(folder, 'store.json'), TARVESK_PORTS: String(await freePort()) }),
    run({
      TARVESK_CONFIG: `${broken}.old`,
      TARVESK_STORE: elsewhere,
      TARVESK_PORTS: String(port),
    }),
    run({ TARVESK_STORE: unready }),
    run({ TARVESK_STORE: lost }),
    run({ TARVESK_STORE: join(closed, 'store.json') }),
    run({ TARVESK_STORE: elsewhere }, '--no-experimental-sqlite'),
  ]);
  for (const [index, reason] of [
    /broken\.json/,
    /занята другим процессом/,
    new RegExp(`ни один порт не открылся.*: ${port}; другой порт задаёт TARVESK_PORTS`),
    /server-identity\.json: Unexpected end/,
    /Базы данных .+store\.sqlite нет, а ключи сервера на месте/,
    new RegExp(`Папка данных ${closed} недоступна: .+ должны принадлежать`),
    /встроенная база данных.+ 22\.13.+ 24 .+Обновите Node\.js.+\(No such built-in module: node:sqlite\)$/,
  ].entries()) {
    assert.equal(results[index]?.code, 1);
    assert.match(results[index]?.last ?? '', reason);
  }
  assert.match(results[2]?.errors ?? '', /файла настроек .+broken\.json\.old нет/);
  assert.equal(readFileSync(broken, 'utf8'), '{ "domain": ');
});
