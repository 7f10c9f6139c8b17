import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { fetchPackage } from '../src/fetch-package.ts';
import { appDirOf, NODE, startAutoUpdate, UDP_RELAY } from '../src/node/index.ts';
import { bootGuard } from '../src/start/guard.ts';
import { installed, treeOf } from './installed.ts';
import { archiveOf, KEY, mirror, offer } from './mirrors.ts';

const release = (version: string, main = '') => ({
  VERSION: version,
  'package.json': `{"name":"${UDP_RELAY.bundle}","type":"module"}`,
  'install.sh': version,
  'packages/relay/bin/udp-vps.js': main,
  [`packages/relay/src/only-${version}.js`]: '',
  [version === '1' ? 'packages/folder/file' : 'packages/folder']: version,
});

async function node(t: TestContext, archive: Uint8Array, manifest: string) {
  const { app } = installed(t, release('1'));
  const base = await mirror(t, { '/api/m.json': manifest, '/app.zip': archive });
  Object.assign(process.env, { URT_UPDATE_FEED: `${base}/api/m.json`, URT_UPDATE_PUBKEY: KEY });
  const log: string[] = [];
  const exited = Promise.withResolvers<number>();
  const updates = startAutoUpdate(UDP_RELAY, {
    entry: pathToFileURL(join(app, 'packages/relay/bin/udp-vps.js')).href,
    version: '1',
    log: (line) => log.push(line),
    answers: async () => true,
    exit: exited.resolve,
  });
  assert.ok(updates);
  t.after(updates.stop);
  return { app, log, updates, exited: exited.promise };
}

test('a node installs a release, keeps what only the old one had, and goes back after three failed starts', async (t) => {
  const archive = archiveOf({ ...release('2'), 'data/x': 'never' });
  const { app, updates, exited } = await node(t, archive, offer('2', 'console', archive));
  const old = treeOf(app);
  await updates.checkNow();
  assert.equal(await exited, 3);
  const now = treeOf(app);
  assert.equal(now.VERSION, '2');
  assert.ok('packages/relay/src/only-1.js' in now && 'packages/relay/src/only-2.js' in now);
  assert.equal(now['packages/folder'], '2');
  assert.equal(now['data/x'], undefined);

  const log: string[] = [];
  const start = () => bootGuard({ profile: UDP_RELAY, app, log: (line) => log.push(line) });
  for (let starts = 1; starts <= 3; starts++) {
    const answer = start();
    assert.ok(answer !== 'rollback');
    assert.equal(answer.trial?.boots, starts);
  }
  process.env.URT_AUTOUPDATE = '0';
  assert.deepEqual(start(), {});
  delete process.env.URT_AUTOUPDATE;
  assert.equal(start(), 'rollback');
  assert.deepEqual(log, ['[update] v2 трижды не поднялась — откат на v1, перезапуск']);
  for (const [name, text] of Object.entries(old)) assert.equal(treeOf(app)[name], text, name);
  assert.ok(!existsSync(join(app, 'packages/relay/src/only-2.js')));
});

const good = archiveOf(release('2'));
const broken = archiveOf(release('2', 'this is no JavaScript'));

for (const [what, archive, manifest, result] of [
  ['the newest release', good, offer('1', 'console', good), 'актуальная версия v1'],
  ['no package', good, offer('1', 'server2', good), 'nofile'],
  [
    'another program’s release',
    good,
    offer('2', 'console', good, { product: 'node-console' }),
    /чужой продукт/,
  ],
  ['no JSON', good, '<html>', /^unreachable: .*: не JSON$/],
  [
    'another archive',
    good,
    offer('2', 'console', broken),
    'не удалось: SHA-256 не совпал с манифестом — отбой',
  ],
  ['an entry script that doesn’t parse', broken, offer('2', 'console', broken), /проверка синтаксиса/],
] as const) {
  test(`a node whose mirror has ${what} stays as it is, and says so`, async (t) => {
    const { app, updates } = await node(t, archive, manifest);
    await updates.checkNow();
    const { lastResult } = updates.status();
    if (typeof result === 'string') assert.equal(lastResult, result);
    else assert.match(lastResult, result);
    assert.equal(readFileSync(join(app, 'VERSION'), 'utf8'), '1');
  });
}

test('only a release of the same program is ever updated', (t) => {
  const { app } = installed(t, release('1'));
  const entry = join(app, 'packages/relay/bin/udp-vps.js');
  assert.equal(appDirOf(UDP_RELAY, entry), app);
  assert.equal(appDirOf(NODE, entry), null);
  assert.equal(appDirOf(NODE, import.meta.filename), null);
});

test('a mirror that stops in the middle loses its turn', async (t) => {
  const manifest = offer('2', 'console', good);
  const headers = { 'content-length': good.length };
  const stalling = await mirror(t, {
    '/app.zip': (response) => response.writeHead(200, headers).write(good.subarray(0, 100)),
  });
  const honest = await mirror(t, { '/app.zip': good });
  const file = join(installed(t).app, 'app.zip');
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let silentMs = 60_000;
  await fetchPackage({
    offers: [stalling, honest].map((base) => ({
      feed: `${base}/api/m.json`,
      manifest: JSON.parse(manifest),
    })),
    packageOf: ({ files }) => files?.console,
    file,
    fetch,
    onProgress() {
      t.mock.timers.tick(silentMs);
      silentMs = 0;
    },
    texts: { mismatch: '' },
    log: () => {},
  });
  assert.deepEqual(readFileSync(file), good);
});
