import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs, {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { Database, isMain, lockDataFolder, readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import { emptyFolder } from '../../../../tests/folder.ts';

const folder = emptyFolder({ after });

const modeOf = (path: string) => statSync(path).mode & 0o777;

test('a whole file is replaced, with the mode asked for and nothing left beside it', () => {
  const path = join(folder, 'whole', 'settings.json');
  mkdirSync(join(folder, 'whole'));
  writeFileSync(path, 'old and longer', { mode: 0o644 });
  writeFileAtomic(path, 'new');
  assert.equal(readFileSync(path, 'utf8'), 'new');
  assert.equal(modeOf(path), 0o600);
  const umask = process.umask(0o077);
  writeFileAtomic(path, Uint8Array.of(1, 2), 0o644);
  process.umask(umask);
  assert.deepEqual([...readFileSync(path)], [1, 2]);
  assert.equal(modeOf(path), 0o644);
  assert.deepEqual(readdirSync(join(folder, 'whole')), ['settings.json']);
});

test('a file that is there but can not be read is named', () => {
  assert.equal(readIfPresent(join(folder, 'missing')), undefined);
  assert.throws(() => readIfPresent(folder), { code: 'EISDIR', message: RegExp(folder) });
});

test('on Windows a file that a scanner holds for a moment is replaced all the same', (t) => {
  const path = join(folder, 'scanned.json');
  const { renameSync } = fs;
  let tries = 0;
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    tries += 1;
    if (tries < 3) throw Object.assign(new Error('held'), { code: 'EPERM' });
    renameSync(from, to);
  });
  const system = Object.getOwnPropertyDescriptor(process, 'platform') ?? {};
  syncBuiltinESMExports();
  try {
    Object.defineProperty(process, 'platform', { ...system, value: 'win32' });
    writeFileAtomic(path, 'saved');
  } finally {
    Object.defineProperty(process, 'platform', system);
    t.mock.restoreAll();
    syncBuiltinESMExports();
  }
  assert.equal(readFileSync(path, 'utf8'), 'saved');
});

test('a write that fails throws and leaves no temporary file', () => {
  const target = join(folder, 'failed', 'taken');
  mkdirSync(join(target, 'full'), { recursive: true });
  assert.throws(() => writeFileAtomic(target, 'x'));
  assert.deepEqual(readdirSync(join(folder, 'failed')), ['taken']);
});

test('a failed transaction leaves nothing, also of the one that joined it, and tells nobody', () => {
  const path = join(folder, 'rows.sqlite');
  const database = new Database(path);
  database.db.exec('CREATE TABLE t (v INTEGER)');
  const told: string[] = [];
  const add = (value: number) => {
    database.prepare('INSERT INTO t VALUES (?)').run(value);
    database.afterwards(() => told.push(`${value} ${database.db.isTransaction}`));
  };
  database.transaction(() => add(1));
  assert.throws(() =>
    database.transaction(() => {
      database.transaction(() => add(2));
      throw new Error('stop');
    }),
  );
  database.transaction(() => {});
  assert.deepEqual(told, ['1 false']);
  database.close();
  const reopened = new Database(path);
  assert.deepEqual(
    reopened
      .prepare('SELECT v FROM t')
      .all()
      .map(({ v }) => v),
    [1],
  );
  reopened.close();
  assert.equal(modeOf(path), 0o600);
});

test('a second connection of this process leaves the locks of the first in place', (t) => {
  if (!existsSync('/proc/locks')) return t.skip('the system does not list its locks');
  const path = join(folder, 'shared.sqlite');
  const first = new Database(path);
  const { ino } = statSync(path);
  const locks = () =>
    readFileSync('/proc/locks', 'utf8')
      .split('\n')
      .filter((line) => line.includes(`:${ino} `)).length;
  first.db.exec('CREATE TABLE t (v INTEGER)');
  const held = locks();
  const second = new Database(path);
  assert.equal(locks(), held);
  second.close();
  first.close();
});

test('a folder that is copied in use, and again after the end, holds all of a database', () => {
  const [from, to] = [join(folder, 'from'), join(folder, 'to')];
  mkdirSync(from);
  const open = (place: string) => new Database(join(place, 'moved.sqlite'));
  const copy = () => cpSync(from, to, { recursive: true });
  const database = open(from);
  database.db.exec('CREATE TABLE t (v INTEGER)');
  copy();
  for (const v of Array(1000).keys()) database.run`INSERT INTO t VALUES (${v})`;
  database.close();
  copy();
  const moved = open(to);
  assert.equal(moved.get`SELECT count(*) AS n FROM t`?.n, 1000);
  moved.close();
});

test('a file that is no database is named', () => {
  const path = join(folder, 'text.sqlite');
  writeFileSync(path, 'some other text');
  assert.throws(() => new Database(path), {
    message: /text\.sqlite не открывается: file is not a database$/,
  });
});

test('only the module that was started is the main one', () => {
  assert.equal(isMain(import.meta.url), true);
  assert.equal(isMain(import.meta.resolve('@tarvesk/platform')), false);
});

test('a data folder belongs to one process, until that ends in whatever way', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-lock-'));
  const platform = JSON.stringify(new URL('../src/index.ts', import.meta.url).href);
  const script = `
    import { lockDataFolder } from ${platform};
    const release = lockDataFolder(${JSON.stringify(folder)});
    console.log('locked');
    setInterval(() => release.name, 1e6);`;
  const holder = spawn(process.execPath, ['--input-type=module', '-e', script]);
  await once(holder.stdout, 'data');
  assert.throws(() => lockDataFolder(folder), { code: 'DATA_FOLDER_IN_USE' });
  holder.kill('SIGKILL');
  await once(holder, 'exit');
  const release = lockDataFolder(folder);
  assert.throws(() => lockDataFolder(folder), { code: 'DATA_FOLDER_IN_USE' });
  release();
  const shared = [lockDataFolder(folder, true), lockDataFolder(folder, true)];
  assert.throws(() => lockDataFolder(folder), { code: 'DATA_FOLDER_IN_USE' });
  for (const end of shared) end();
  lockDataFolder(folder)();
  writeFileSync(join(folder, '.lock'), 'damaged');
  assert.throws(() => lockDataFolder(folder), { message: /file is not a database/ });
  rmSync(folder, { recursive: true });
});
