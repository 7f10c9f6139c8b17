import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256Hex } from '@tarvesk/network/releases';
import { createDesktopUpdater, safeName, type UpdateNotice } from '../src/desktop/index.ts';
import { INSTALL_SCRIPT } from '../src/desktop/install-mac.ts';
import { installed, lay } from './installed.ts';
import { KEY, mirror, signed } from './mirrors.ts';

const release = (version: string, data: string, platform = 'linux') =>
  JSON.stringify(
    signed({
      version,
      notes: 'news',
      product: 'server',
      files: {
        [platform]: { name: '../new app.AppImage', sha256: sha256Hex(Buffer.from(data)).toUpperCase() },
      },
    }),
  );

async function desktop(t: TestContext, files: Parameters<typeof mirror>[1], platform = 'linux') {
  const { app: userDataDir } = installed(t);
  process.env.SERVER_UPDATE_FEED = ` ${await mirror(t, files)}/update/api/m.json ,`;
  const steps: string[] = [];
  const notices: UpdateNotice[] = [];
  const step =
    (name: string) =>
    async (detail: unknown = '') =>
      void steps.push(`${name} ${detail}`.trim());
  const host = {
    platform,
    appVersion: '1',
    userDataDir,
    openPath: step('open'),
    relaunch: step('relaunch'),
    exit: step('exit'),
    quit: step('quit'),
    stopServer: step('stop server'),
  };
  const updater = createDesktopUpdater({ host, keys: KEY, notify: (notice) => notices.push(notice) });
  return { updater, notices, steps, folder: join(userDataDir, 'updates'), userDataDir };
}

test('a release is downloaded once and takes the running AppImage’s name', async (t) => {
  const files = { '/update/api/m.json': release('2', 'two'), '/update/new app.AppImage': 'two' };
  const served = Object.fromEntries(Object.entries(files).map(([path, data]) => [encodeURI(path), data]));
  const { updater, notices, steps, folder, userDataDir } = await desktop(t, served);
  assert.deepEqual(await updater.installUpdate(), { ok: false, error: 'обновление не загружено' });
  mkdirSync(folder);
  writeFileSync(join(folder, 'stale'), '');
  utimesSync(join(folder, 'stale'), 1, 1);
  const [first] = await Promise.all([updater.runUpdateCheck(), updater.runUpdateCheck()]);
  assert.equal(first.state, 'ready');
  assert.deepEqual(
    notices.map(({ kind, state, percent, version }) => [kind, state, percent ?? version]),
    [
      ['checking', 'checking', undefined],
      ['downloading', 'downloading', 0],
      ['downloading', 'downloading', 100],
      ['ready', 'ready', '2'],
    ],
  );

  assert.deepEqual(readdirSync(folder), ['_new app.AppImage']);
  Object.assign(served, { '/update/api/m.json': release('3', 'three') });
  assert.equal((await updater.runUpdateCheck()).info?.version, '2');

  const running = join(userDataDir, 'tarvesk.AppImage');
  writeFileSync(running, 'one');
  process.env.APPIMAGE = running;
  t.after(() => delete process.env.APPIMAGE);
  assert.deepEqual(await updater.installUpdate(), { ok: true });
  assert.equal(readFileSync(running, 'utf8'), 'two');
  assert.equal(statSync(running).mode & 0o777, 0o755);
  assert.deepEqual(steps, ['stop server', `relaunch ${running}`, 'exit 0']);
});

for (const [what, files, kind, error] of [
  ['no mirror', {}, 'none', 'нет доступного манифеста'],
  ['nothing newer', { '/update/api/m.json': release('1', '') }, 'uptodate', undefined],
  [
    'no package',
    { '/update/api/m.json': JSON.stringify(signed({ version: '2' })) },
    'none',
    'нет пакета под платформу',
  ],
  [
    'a changed package',
    { '/update/api/m.json': release('2', 'two'), '/update/new%20app.AppImage': 'evil' },
    'error',
    'SHA-256 не совпал — пакет повреждён/подменён',
  ],
] as const) {
  test(`a check that finds ${what} rests, and says so`, async (t) => {
    const { updater, notices } = await desktop(t, files);
    const { state, path } = await updater.runUpdateCheck();
    assert.deepEqual([state, path], ['idle', null]);
    assert.equal(notices.at(-1)?.kind, kind);
    assert.equal(notices.at(-1)?.error, error);
  });
}

test('an application whose installer can’t be started stays open', async (t) => {
  const files = { '/update/api/m.json': release('2', 'x', 'win'), '/update/new%20app.AppImage': 'x' };
  const { updater, steps } = await desktop(t, files, 'win32');
  await updater.runUpdateCheck();
  const answer = await updater.installUpdate();
  assert.match(answer.ok ? '' : answer.error, /EACCES/);
  assert.deepEqual(steps, []);
});

test('a package’s name stays in its folder', () => {
  for (const [name, safe] of [
    ['../x y.dmg', '_x y.dmg'],
    ['Сервер-2.exe', '_-2.exe'],
    ['...', 'update'],
  ] as const)
    assert.equal(safeName(name), safe);
});

const TOOLS = {
  hdiutil:
    'case $1 in attach) mkdir -p "$6/New.app/Contents/MacOS" && echo new > "$6/New.app/version";; esac',
  ditto: '[ -z "$FULL" ] && cp -R "$1" "$2"',
  open: 'echo "$1" >> "$OPENED"',
  xattr: 'false',
  codesign: 'false',
};

for (const [what, full, version] of [
  ['is replaced as a whole', '', 'new'],
  ['stays and opens again when the disk is full', 'yes', 'old'],
] as const) {
  test(`the macOS application ${what}`, (t) => {
    const { app } = installed(t);
    const bundle = join(app, 'My "$(touch hacked)" Apps/Old.app');
    const tools = Object.entries(TOOLS).map(([name, text]) => [`tools/${name}`, `#!/bin/bash\n${text}\n`]);
    lay(app, { ...Object.fromEntries(tools), 'install.sh': INSTALL_SCRIPT });
    lay(bundle, { version: 'old' });
    const opened = join(app, 'opened');
    const script = `chmod +x tools/*; PATH=$PWD/tools:$PATH exec bash install.sh new.DMG "$PWD/work" "$1"`;
    spawnSync('bash', ['-c', script, 'bash', bundle], {
      cwd: app,
      env: { ...process.env, OPENED: opened, FULL: full, WAIT: '0' },
    });
    assert.equal(readFileSync(join(bundle, 'version'), 'utf8').trim(), version);
    assert.equal(readFileSync(opened, 'utf8').trim(), bundle);
    assert.deepEqual(readdirSync(join(bundle, '..')), ['Old.app']);
    assert.ok(!existsSync(join(app, 'hacked')));
  });
}
