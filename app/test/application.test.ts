import assert from 'node:assert/strict';
import { type ChildProcess, fork } from 'node:child_process';
import { on, once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createRecordedShell, type RecordedOptions } from '@tarvesk/desktop-shell/trial';
import { lockDataFolder } from '@tarvesk/platform';
import { emptyFolder } from '../../tests/folder.ts';
import { eventually } from '../../tests/homeserver-process.ts';
import { kill } from '../../tests/kill.ts';
import { freePort, listen } from '../../tests/ports.ts';
import { startApplication } from '../src/application.ts';
import type { Saved } from '../src/bridge/types.ts';
import type { Status } from '../src/supervisor/status.ts';

// Nothing under test asks anything of the real network.
process.env.DD_NODES = 'off';
process.env.SERVER_UPDATE_FEED = 'http://127.0.0.1:9/none';
process.env.TARVESK_NO_INPROC_RELAY = '1';

async function folderWith(t: TestContext, settings: object | string = {}) {
  const folder = emptyFolder(t);
  const port = await freePort();
  const text = typeof settings === 'string' ? settings : JSON.stringify({ port, ...settings });
  writeFileSync(join(folder, 'config.json'), text);
  return { folder, port };
}

async function application(t: TestContext, userDataDir: string, options: Partial<RecordedOptions> = {}) {
  const recorded = createRecordedShell({ userDataDir, ...options });
  t.after(recorded.quit);
  await startApplication(recorded.shell, {
    page: 'page',
    preload: '',
    images: '',
    node: process.execPath,
    runner: new URL('../src/runner/server-run.ts', import.meta.url).pathname,
  });
  const status = () => recorded.ask('getStatus') as Promise<Status>;
  return {
    ...recorded,
    status,
    labels: () => recorded.tray.menu.flatMap((item) => ('label' in item ? item.label : [])),
  };
}

test('the window comes and goes, the homeserver runs on', async (t) => {
  const { folder, port } = await folderWith(t, { clusterDnsToken: 'secret-token', domain: 'x.org' });
  const app = await application(t, folder);
  assert.ok(app.labels().includes('◌ starting…'));
  await eventually(app.status, ({ running }) => running);
  assert.ok(app.labels().includes('● online · x.org'));
  assert.equal((await fetch(`http://127.0.0.1:${port}/health`)).status, 200);

  const [first] = app.windows;
  first?.close();
  assert.equal(first?.state, 'hidden');
  app.listeners.second[0]?.();
  assert.equal(first?.state, 'shown');
  await app.ask('setConfig', { closeToTray: false, lang: 'ru' });
  assert.ok(app.labels().includes('Перезапустить сервер'));
  first?.close();
  app.choose('Открыть панель');
  assert.deepEqual(
    app.windows.map((window) => window.state),
    ['destroyed', 'shown'],
  );

  for (const url of ['file:///etc/passwd', 'javascript:alert(1)', '/tmp', 7, 'HTTPS://x.org'])
    await app.ask('openExternal', url);
  assert.deepEqual(app.opened, ['HTTPS://x.org']);
  assert.deepEqual(await app.ask('installUpdate'), { ok: false, error: 'обновление не загружено' });
  const heard = JSON.stringify([app.windows.map((window) => window.sent), await app.status()]);
  assert.equal(heard.includes('secret-token'), false);
  assert.equal((await app.status()).running, true);

  await app.quit();
  await assert.rejects(fetch(`http://127.0.0.1:${port}/health`));
});

test('without a tray the window can’t disappear', async (t) => {
  const { folder } = await folderWith(t);
  const { windows } = await application(t, folder, { hasTray: false, startedHidden: true });
  assert.equal(windows[0]?.state, 'shown');
  windows[0]?.close();
  assert.equal(windows[0]?.state, 'minimized');
});

test('settings that can’t be saved don’t come into force', async (t) => {
  const { folder } = await folderWith(t, { domain: 'x.org' });
  const app = await application(t, folder);
  const file = join(folder, 'config.json');
  rmSync(file);
  mkdirSync(file);
  const { settings, notSaved } = (await app.ask('setConfig', { domain: 'y.org' })) as Saved;
  assert.equal(settings.domain, 'x.org');
  assert.ok(notSaved);
  assert.equal((await app.status()).domain, 'x.org');
});

test('a port that another program has is named, and nothing counts as online meanwhile', async (t) => {
  const { folder } = await folderWith(t);
  const { status, ask } = await application(t, folder);
  await eventually(status, ({ running }) => running);
  const other = createServer();
  t.after(() => other.close());
  const taken = await listen(other);
  await ask('setConfig', { port: taken });
  assert.equal((await status()).running, false);
  await eventually(status, (now) => {
    assert.equal(now.running, false);
    return 'error' in now && String(now.error).startsWith(`порт ${taken} занят`);
  });
});

test('a data folder in use is named', async (t) => {
  const { folder } = await folderWith(t);
  const unlock = lockDataFolder(join(folder, 'server-data'));
  t.after(unlock);
  const { status } = await application(t, folder);
  await eventually(status, (now) => 'error' in now && /занята другим процессом$/.test(String(now.error)));
});

test('a killed application leaves no homeserver behind', async (t) => {
  const { folder, port } = await folderWith(t);
  const start = (): ChildProcess => {
    const app = fork(new URL('./application-process.ts', import.meta.url), [folder], {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    t.after(() => kill(app));
    return app;
  };
  async function serving(app: ChildProcess): Promise<void> {
    for await (const [{ notice, data }] of on(app, 'message')) {
      if (notice === 'status' && data.running) return;
    }
  }
  const killed = start();
  await serving(killed);
  killed.kill('SIGKILL');
  await once(killed, 'exit');

  const next = start();
  await serving(next);
  assert.equal((await fetch(`http://127.0.0.1:${port}/health`)).status, 200);
  next.send('quit');
  assert.deepEqual(await once(next, 'exit'), [0, null]);
  await assert.rejects(fetch(`http://127.0.0.1:${port}/health`));
});
