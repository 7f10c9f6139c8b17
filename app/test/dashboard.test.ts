import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { CHROMIUM, createChromiumShell } from '@tarvesk/desktop-shell/trial';
import { layDashboard } from '../../build/desktop/pages.ts';
import { freePort, listen } from '../../tests/ports.ts';
import { startApplication } from '../src/application.ts';

process.env.DD_NODES = 'off';
process.env.SERVER_UPDATE_FEED = 'http://127.0.0.1:9/none';
process.env.TARVESK_NO_INPROC_RELAY = '1';
const skip = CHROMIUM ? false : 'no Chromium on this machine';

async function dashboard(t: TestContext, settings: object) {
  const folder = mkdtempSync(join(tmpdir(), 'dashboard-'));
  writeFileSync(join(folder, 'config.json'), JSON.stringify(settings));
  const files = join(folder, 'page');
  await layDashboard(files);
  const shell = await createChromiumShell({ userDataDir: folder });
  t.after(async () => {
    await shell.quit();
    rmSync(folder, { recursive: true, force: true });
  });
  await startApplication(shell.shell, {
    page: join(files, 'index.html'),
    preload: join(files, 'preload.cjs'),
    images: '',
    node: process.execPath,
    runner: new URL('../src/runner/server-run.ts', import.meta.url).pathname,
  });
  const page = await shell.page();
  return { folder, shell, page, badge: page.getByRole('status').first() };
}

test('an operator sets up his server', { skip }, async (t) => {
  const port = await freePort();
  const { folder, shell, page, badge } = await dashboard(t, { port, retention: '45d' });
  await badge.getByText('● online').waitFor();

  await page.getByLabel('Domain (how').fill('chat.example.org');
  await page.getByLabel('Administrators').fill('otter, mink');
  await page.getByLabel('Media storage limit').fill('0');
  await page.getByLabel('Media storage limit').press('Enter');
  await page.getByText('not taken: 0').waitFor();
  await page.locator('#stDomain').getByText('chat.example.org').waitFor();
  assert.equal(await page.locator('#cAdmins').inputValue(), 'otter\nmink');
  assert.equal(await page.locator('#cStorageMax').inputValue(), '5');

  // The form shows what is in force, and marks where that is not what was typed.
  const corrected = () => page.locator('.corrected').evaluateAll((fields) => fields.map(({ id }) => id));
  assert.deepEqual(await corrected(), ['cStorageMax']);
  await page.getByLabel('Domain (how').fill('my server');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.waitForFunction(
    () => (document.querySelector('#cDomain') as HTMLInputElement).value === 'chat.example.org',
  );
  assert.deepEqual(await corrected(), ['cDomain']);
  await page.getByText('not taken: my server').waitFor();
  assert.equal(await page.locator('[aria-invalid=true]').getAttribute('id'), 'cDomain');

  // Over a number the wheel scrolls, as everywhere else.
  await page.getByLabel('Port', { exact: true }).click();
  await page.mouse.wheel(0, -120);
  await page.waitForTimeout(200);
  assert.equal(await page.getByLabel('Port', { exact: true }).inputValue(), String(port));

  // A folder in the way stands for a full disk.
  const inTheWay = join(folder, 'config.json');
  rmSync(inTheWay);
  mkdirSync(inTheWay);
  const extra = page.getByLabel('Extra domains');
  await extra.fill('more.example');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('not saved: ').waitFor();
  assert.equal(await extra.inputValue(), 'more.example', 'what was typed is still there');
  rmSync(inTheWay, { recursive: true });

  let question = '';
  page.once('dialog', (dialog) => {
    question = dialog.message();
    void dialog.accept();
  });
  assert.equal(await page.getByLabel('Longest auto-delete').inputValue(), '45d');
  await page.getByLabel('Longest auto-delete').selectOption('1mo');
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('saved ✓').waitFor();
  assert.match(question, /older than 1mo/);

  const other = createServer();
  t.after(() => other.close());
  const taken = await listen(other);
  await page.getByLabel('Port', { exact: true }).fill(String(taken));
  await page.getByRole('button', { name: 'Save' }).click();
  await badge.getByText('✗ error').waitFor();
  await page.locator('#problem').getByText(`error: port ${taken} is in use by another program`).waitFor();

  await page.getByLabel('Language').selectOption('ru');
  await badge.getByText('✗ ошибка').waitFor();
  await page.locator('#problem').getByText(`ошибка: порт ${taken} занят`).waitFor();
  await page.getByLabel('Порт', { exact: true }).fill(String(port));
  await page.getByRole('button', { name: 'Сохранить' }).click();
  await badge.getByText('● в сети').waitFor();

  await page.getByRole('button', { name: 'Проверить обновления' }).click();
  await page.getByText('Обновлений нет (нет доступного манифеста).').waitFor();
  await page.getByRole('button', { name: 'Папка данных' }).click();
  await page.getByRole('button', { name: 'Что нового' }).click();
  assert.equal(shell.opened.length, 2);
  assert.match(String(await page.locator('#log').textContent()), /Перезапуск сервера…/);
  assert.deepEqual(shell.faults, []);
});

test('nothing is cut off in a small window', { skip }, async (t) => {
  const { page, badge } = await dashboard(t, { port: await freePort(), lang: 'ru' });
  await badge.getByText('● в сети').waitFor();
  await page.locator('#cClusterEnabled').check();
  await page.locator('#cClusterDnsEnabled').check();
  await page.setViewportSize({ width: 560, height: 560 });
  const cut = await page.evaluate(() =>
    Array.from(document.querySelectorAll('main *'))
      .filter((element) => element.scrollWidth > element.clientWidth + 1 && element.clientWidth > 0)
      .map((element) => element.id || element.textContent),
  );
  assert.deepEqual(cut, []);
});

test('a downloaded update is offered', { skip }, async (t) => {
  const { shell, page } = await dashboard(t, { port: await freePort() });
  await page.locator('#badge').getByText('● online').waitFor();
  const notes = `${'word '.repeat(40)}end`;
  shell.windows[0]?.send('update', { kind: 'ready', version: '2.0.0', notes });
  const text = `Installed v1.0.0 → update v2.0.0 downloaded and verified. ${'word '.repeat(31).trim()}…`;
  const line = page.getByText(text, { exact: true });
  await line.waitFor();

  // Also in a window that was opened later.
  shell.shell.handle('updateState', () => ({ state: 'ready', info: { version: '2.0.0', notes } }));
  await page.reload();
  await line.waitFor();
  assert.equal(await line.getAttribute('title'), notes);
  assert.equal(await page.getByRole('button', { name: 'Check for updates' }).isVisible(), false);
  await page.getByRole('button', { name: 'Install and restart' }).click();
  await page.getByText('Install failed: the update has not been downloaded').waitFor();
});
