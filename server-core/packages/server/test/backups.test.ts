import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { chunkIdOf } from '@tarvesk/network';
import { Database, openSqlite } from '@tarvesk/platform';
import { emptyFolder } from '../../../../tests/folder.ts';
import { serve } from '../../../../tests/ports.ts';
import { JSON_FILE, readJsonList } from '../src/backups/json-list.ts';
import { backupKey, bringBackIdentity, keepIdentity } from '../src/backups/key.ts';
import { bringBackList, gatherList } from '../src/backups/media-list.ts';
import { createSnapshots } from '../src/backups/snapshot.ts';
import { BOTS_FILE } from '../src/bots/copy.ts';
import { loadServerIdentity } from '../src/identity.ts';
import { INDEX_FILE, MediaIndex, type MediaIndexEntry, StorageManager } from '../src/storage/index.ts';
import { Store } from '../src/store/index.ts';
import { startWithDrive } from './drive/with-drive.ts';

const MIB = 1024 * 1024;
const HOUR = 3_600_000;

test('snapshots go on while the disk has room for one, and old ones go only for a new one', async (t) => {
  const folder = emptyFolder(t);
  const store = new Store(join(folder, 'store.db'));
  t.after(() => store.close());
  store._once('CREATE TABLE filling AS SELECT zeroblob(32 * 1024 * 1024) AS bytes').run();
  store._once('PRAGMA wal_checkpoint(TRUNCATE)').all();
  assert.ok(statSync(store.dbPath).size > 32 * MIB);

  const storage = new StorageManager({ listFolder: folder, paths: [join(folder, 'media')] });
  t.after(() => storage.close());
  const disk = { free: 0, now: 1 };
  const snapshots = createSnapshots({
    store,
    storage,
    dir: join(folder, 'backups'),
    now: () => disk.now++,
    disk: () => ({
      free: disk.free - snapshots.list().reduce((sum, { bytes }) => sum + bytes, 0),
      total: 5000 * MIB,
    }),
  });
  disk.free = 91 * MIB;
  const made: number[] = [];
  for (let hour = 0; hour < 4; hour++) made.unshift((await snapshots.make()).at);
  const kept = () => snapshots.list().map(({ at }) => at);
  assert.ok(existsSync(storage.indexCopy ?? ''), 'with the files, too');
  assert.deepEqual(kept(), made.slice(0, 2));

  disk.free = 75 * MIB;
  await assert.rejects(snapshots.make(), { message: 'на диске мало места для снимка' });
  assert.deepEqual(kept(), made.slice(0, 2), 'nothing is given up for a snapshot that can’t be made');

  // The list of files is as large as after a few years of photos.
  storage.index.database.db.exec('CREATE TABLE years AS SELECT zeroblob(50000000)');
  storage.index.database.db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  disk.free = 91 * MIB;
  await assert.rejects(snapshots.make(), { message: 'на диске мало места для снимка' });

  disk.free = 200 * MIB;
  const last = snapshots.make();
  snapshots.stop();
  await assert.rejects(last, { name: 'AbortError' });
  const left = [`media-index-${made[0]}.sqlite`, `store-${made[0]}.db`];
  assert.deepEqual(readdirSync(snapshots.dir), left, 'a server that ends leaves no half');
});

/** Fills a database, and writes over what lies in the middle of its file. */
function damage(file: string): void {
  const database = openSqlite(file);
  database.exec(`CREATE TABLE old AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 1000)
    SELECT i, hex(randomblob(500)) FROM n`);
  database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  const bytes = openSync(file, 'r+');
  const middle = Math.floor(statSync(file).size / 8192) * 4096;
  writeSync(bytes, Buffer.alloc(6 * 4096, 0xee), 0, 6 * 4096, middle);
  closeSync(bytes);
  database.close();
}

test('damage replaces nothing that is whole, and is told', async (t) => {
  const { backups, clock, store, storage } = await startWithDrive(t, []);
  const botsFile = join(dirname(store.dbPath), BOTS_FILE);
  const bots = new Database(botsFile);
  bots.db.exec('CREATE TABLE bots (name)');
  bots.close();
  const packed = () => {
    const snapshot = openSqlite(backups.state().local[0]?.file ?? '', { readOnly: true });
    const pieces = snapshot.prepare('SELECT piece FROM bots_copy').all();
    snapshot.close();
    return pieces;
  };
  const times = () => backups.state().local.map(({ at }) => at);
  const first = clock.now;
  await backups.run();
  assert.deepEqual([times(), backups.problem()], [[first], null]);

  const saved = packed();
  damage(botsFile);
  clock.now += HOUR;
  await backups.run();
  assert.deepEqual([times(), packed()], [[first + HOUR, first], saved]);
  assert.match(backups.problem() ?? '', /^боты не скопированы: /);

  const { file } = storage.index;
  const copyAt = (at: number) => readFileSync(join(backups.dir, `media-index-${at}.sqlite`));
  damage(file);
  clock.now += HOUR;
  await backups.run();
  assert.match(backups.problem() ?? '', /список файлов не скопирован, перезапустите сервер/);
  assert.deepEqual(copyAt(first + 2 * HOUR), copyAt(first + HOUR));

  damage(store.dbPath);
  clock.now += HOUR;
  assert.partialDeepStrictEqual(await backups.run(), { ok: false });
  assert.deepEqual(times(), [first + 2 * HOUR, first + HOUR, first]);
  assert.match(backups.problem() ?? '', /^снимок базы не удался: /);
});

test('an operator hears when copies on the drive fail for days, or lie on one disk, which may be his own', async (t) => {
  let [stored, ok] = [1, true];
  const node = await serve(t, async (request, response) => {
    const id = chunkIdOf(Buffer.concat(await request.toArray()));
    response.end(JSON.stringify({ has: true, stored, ok, id }));
  });
  const { backups, clock, store } = await startWithDrive(t, [node]);
  const copy = { at: clock.now, manifest: 'id.nonce', chunks: ['a'.repeat(64)], ep: node, hasBots: true };
  store._meta('backup:drive', JSON.stringify([copy]));
  const problems: (string | null)[] = [];
  for (const [hours, disks, drive] of [
    [0, 1, false],
    [1, 1, false],
    [0, 1, true],
    [1, 2, false],
  ] as const) {
    clock.now += hours * HOUR;
    stored = disks;
    assert.partialDeepStrictEqual(await backups.run({ drive }), { ok: true, error: null });
    problems.push(backups.problem());
  }
  const alone = 'копия базы на Tarvesk-Drive лежит на дисках: 1, нужны хотя бы 2';
  assert.deepEqual(problems, [null, alone, alone, null]);
  clock.now += 48 * HOUR;
  ok = false;
  await backups.run({ drive: true });
  assert.match(backups.problem() ?? '', /давно не удаётся/);
});

test('on a drive that is full of copies, those of more than a week give way, and the newest stays', async (t) => {
  let isFull = true;
  const deleted: unknown[] = [];
  const node = await serve(t, async (request, response) => {
    const body = Buffer.concat(await request.toArray());
    const id = chunkIdOf(body);
    if (request.url === '/drive/delete') deleted.push(...JSON.parse(String(body)).ids);
    if (isFull && request.method === 'PUT') response.writeHead(503);
    response.end(JSON.stringify({ has: true, stored: 2, ok: true, id }));
  });
  const { backups, clock, store } = await startWithDrive(t, [node]);
  const copy = (manifest: string, chunk: string) => ({ at: clock.now, manifest, chunks: [chunk.repeat(64)] });
  store._meta('backup:drive', JSON.stringify([copy('old', 'a'), copy('new', 'b')]));
  const kept = () => backups.state().drive.map(({ manifest }) => manifest);
  clock.now += 6 * 24 * HOUR;
  await backups.run({ drive: true });
  assert.deepEqual(kept(), ['new', 'old'], 'an operator may have noted it a week ago');
  clock.now += 24 * HOUR;
  for (let hour = 0; hour < 3; hour++) await backups.run({ drive: true });
  assert.deepEqual(kept(), ['new']);
  assert.ok(deleted.includes('a'.repeat(64)) && !deleted.includes('b'.repeat(64)));
  isFull = false;
  await backups.run({ drive: true });
  assert.deepEqual([kept().length, kept()[1]], [2, 'new']);
});

for (const [name, status, hasCopies, expected] of [
  ['a node that carries mail only', 404, true, null],
  ['a silent node that may be such a one', 0, false, null],
  ['a silent node that has copies', 0, true, /давно не удаётся/],
  ['a drive that takes nothing', 507, true, /давно не удаётся/],
] as const) {
  test(`whether an operator is told that copies don't reach ${name}`, async (t) => {
    const node = await serve(t, (_, response) => {
      if (status) response.writeHead(status).end();
      else response.destroy();
    });
    const { backups, clock, store } = await startWithDrive(t, [node]);
    const copy = { at: clock.now, manifest: 'id.nonce', chunks: ['a'.repeat(64)], ep: node, hasBots: true };
    if (hasCopies) store._meta('backup:drive', JSON.stringify([copy]));
    clock.now += 49 * HOUR;
    await backups.run();
    assert.match(String(backups.problem()), expected ?? /^null$/);
  });
}

test('a damaged file with the server’s keys is noticed, and comes back from the database', (t) => {
  const folder = emptyFolder(t);
  const file = join(folder, 'server-identity.json');
  loadServerIdentity(file);
  const whole = readFileSync(file, 'utf8');
  const store = new Store();
  const damages: [RegExp, string][] = [
    [/(?<="xPriv": ")./, 'x'],
    [/^{/, ''],
  ];
  for (const [place, change] of damages) {
    writeFileSync(file, whole.replace(place, change));
    assert.throws(() => loadServerIdentity(file), /Ключи сервера/);
  }
  bringBackIdentity(store, file, () => {});
  assert.throws(() => loadServerIdentity(file), /Ключи сервера/, 'never new keys in their place');
  keepIdentity(store, backupKey(store), whole);
  bringBackIdentity(store, file, () => {});
  assert.equal(readFileSync(file, 'utf8'), whole);
});

/** The entries of the list after a start. */
function listAfter(folder: string, ...paths: string[]): Record<string, MediaIndexEntry> {
  bringBackList(folder, paths, join(folder, 'backups'), () => {});
  const list = new MediaIndex(join(folder, INDEX_FILE));
  const entries = Object.fromEntries(list);
  list.close();
  return entries;
}
const hashOf = (text: string) => createHash('sha256').update(text).digest('hex');

test('an old list of files brings back none that was deleted since, though the drive may have it', (t) => {
  const [folder, disk] = [emptyFolder(t), emptyFolder(t)];
  function write(place: string, times: readonly number[]): void {
    const onDrive = { path: place, bytes: 1, local: false, cold: { at: 4, chunks: [] } };
    const entries = times.map((at) => [`file${at}`, { ...onDrive, at }]);
    writeFileSync(join(place, JSON_FILE), JSON.stringify(Object.fromEntries(entries)));
  }
  // The disk's list was begun from a copy that didn't have the fourth file yet.
  write(folder, [1, 2, 3, 4]);
  write(disk, [1, 3, 5]);
  const found = ['file1', 'file3', 'file4', 'file5'];
  for (let start = 0; start < 2; start++)
    assert.deepEqual(Object.keys(listAfter(folder, disk)).sort(), found);
});

test('a list that can not be opened is left for the server, which names it', (t) => {
  const folder = emptyFolder(t);
  mkdirSync(join(folder, INDEX_FILE));
  assert.doesNotThrow(() => bringBackList(folder, [], folder, () => {}));
});

test('the list in an image of the server is read without a trace, as its disk may be read-only', (t) => {
  const [image, folder] = [emptyFolder(t), emptyFolder(t)];
  const file = join(image, INDEX_FILE);
  const list = new MediaIndex(file);
  list.set('photo', { path: image, bytes: 1, at: 1 });
  list.close();
  const [before, present] = [readdirSync(image), [] as string[][]];
  gatherList([file], folder, [], () => {}, { bring: () => void present.push(readdirSync(image)) });
  assert.deepEqual(present, [before]);
});

test('what has moved to the drive is found there also after a day with the release before', (t) => {
  const folder = emptyFolder(t);
  const file = { path: folder, bytes: 1, at: 1 };
  const cold = { at: 2, bytes: 1, pin: null, ep: '', chunks: [] };
  const list = new MediaIndex(join(folder, INDEX_FILE));
  list.set('moved', { ...file, local: false, cold });
  list.close();
  writeFileSync(join(folder, JSON_FILE), JSON.stringify({ moved: file, later: { ...file, at: 3 } }));
  assert.deepEqual(listAfter(folder).moved?.cold, cold);
});

test('the list of earlier releases is taken in with all changes since, also from a damaged one', (t) => {
  const old = Array.from({ length: 20_000 }, (_, n): [string, MediaIndexEntry] => [
    `m${n}`,
    { path: '/files', bytes: 1, at: n, mime: '"m":{"path":","', nonce: 'x'.repeat(400) },
  ]);
  const list = JSON.stringify(Object.fromEntries(old));
  const log = (base: string, ...lines: string[]) =>
    `${[JSON.stringify(hashOf(base)), ...lines].join('\n')}\n`;
  const entry = { path: '/files', bytes: 1, at: 1 };
  const added = (id: string) => JSON.stringify([id, entry]);
  const changes = log(list, '["m1",null]', added('new'), '\0\0\0"spoiled"', '["m2",nu');
  const later = JSON.stringify({ later: entry });
  for (const [files, size, present] of [
    [{ '': list, '.log': changes }, 20_000, ['new', 'm2']],
    // The server has crashed between writing a new list and its log.
    [{ '': later, '.log': changes, '.previous': list }, 1, ['later']],
    [
      { '': '{"m1":', '.log': log(later, added('newer')), '.previous': list, '.log.previous': changes },
      20_001,
      ['new', 'newer'],
    ],
  ] as const) {
    const folder = emptyFolder(t);
    for (const [end, text] of Object.entries(files)) writeFileSync(join(folder, JSON_FILE + end), text);
    const found = listAfter(folder);
    assert.equal(Object.keys(found).length, size);
    for (const id of present) assert.ok(found[id], id);
    if (found.m9) assert.deepEqual(found.m9, { ...old[9]?.[1], la: 9 });
    assert.ok(!existsSync(join(folder, JSON_FILE)));
  }

  // Entries that changed while the list was written stand at its end once more. There they are right.
  const file = join(emptyFolder(t), JSON_FILE);
  writeFileSync(file, `${list.slice(0, -1)},"m1":null,"m2":${JSON.stringify(entry)}}`);
  const told = [...readJsonList(file)];
  assert.equal(told.length, 19_999);
  assert.deepEqual(told.at(-1), ['m2', entry]);
});

test('of a damaged list all is kept that can be read, and the rest is as in the last snapshot', (t) => {
  const ids = Array.from({ length: 2000 }, (_, n) => `m${n}`);
  const isAside = (name: string) => name.includes('.damaged-');
  for (const [spoil, isNewLost] of [
    [damage],
    // Spoils the part of the file that leads to the entries, but no entry.
    [
      (file: string, page: number) =>
        writeFileSync(file, readFileSync(file).fill(7, page * 4096, page * 4096 + 99)),
    ],
    [(file: string) => writeFileSync(file, ''), true],
  ] as const) {
    const folder = emptyFolder(t);
    const file = join(folder, INDEX_FILE);
    const list = new MediaIndex(file);
    const add = (id: string) => list.set(id, { path: folder, bytes: 1, at: 1, nonce: 'x'.repeat(1000) });
    list.transaction(() => ids.forEach(add));
    list.database.db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    mkdirSync(join(folder, 'backups'));
    for (const at of [1, 2]) copyFileSync(file, join(folder, 'backups', `media-index-${at}.sqlite`));
    writeFileSync(join(folder, 'backups', 'media-index-1.sqlite'), '');
    add('new');
    const leads = list.database.get`SELECT rootpage - 1 AS page FROM sqlite_schema WHERE name = 'leads'`;
    list.close();
    spoil(file, Number(leads?.page));
    assert.deepEqual(new Set(Object.keys(listAfter(folder))), new Set(isNewLost ? ids : [...ids, 'new']));
    assert.equal(readdirSync(folder).filter(isAside).length, 1);
  }
});
