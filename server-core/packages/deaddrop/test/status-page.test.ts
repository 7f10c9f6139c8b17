/*
 * Tests the status page of a node in a real browser, and the functions that format sizes and
 * times. A node with one packet serves the page, and the test follows it through a running node, a
 * blob folder that is gone, its return and a stopped node. The page is loaded once, so later
 * changes must reach it without a reload. The steps depend on each other, since the last numbers
 * shown come from the packet stored at the start.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { chromium } from 'playwright-core';
import { freePort } from '../../../../tests/ports.ts';
import { formatBytes, formatUptime, TEXTS, VERSION } from '../src/index.ts';
import { startNode } from '../src/start-node.ts';
import { recipient } from './packets.ts';

/**
 * Undefined if none of these paths exists, in which case the browser test is skipped.
 */
const CHROMIUM = ['/usr/bin/chromium', '/usr/bin/chromium-browser', '/usr/bin/google-chrome'].find(
  existsSync,
);
const DAY = 86_400_000;

test('sizes and times', () => {
  assert.deepEqual(
    [1023, 1536, 1024 ** 2, 1024 ** 3].map((bytes) => formatBytes(bytes, TEXTS.ru)),
    ['1023 Б', '1.5 КБ', '1.0 МБ', '1.00 ГБ'],
  );
  // Seconds are cut off, not rounded: 59 s is 0 minutes, and 3,725 s is 1 h 2 min with 5 s
  // dropped. Hours are left out when they are 0, as for exactly one day.
  assert.deepEqual(
    [59_000, 3_725_000, DAY, 2 * DAY + 10_800_000].map((ms) => formatUptime(ms, TEXTS.ru)),
    ['0м', '1ч 2м', '1д 0м', '2д 3ч 0м'],
  );
});

test('the operator sees in his browser how the node does, and binds it to his account', {
  skip: !CHROMIUM && 'no browser here',
}, async (t) => {
  process.env.DD_BOOT = '0';
  const dataDir = mkdtempSync(join(tmpdir(), 'deaddrop-page-'));
  const port = await freePort();
  const node = await startNode({ dataDir, port, host: '127.0.0.1', statusKey: 'secret' }, () => {});
  // The made-up host name leads to this machine, but the browser does not treat it as local. Over
  // plain HTTP the page is then no secure context and has no `navigator.clipboard`, so copying has
  // to work without it.
  const browser = await chromium.launch({
    executablePath: CHROMIUM ?? '',
    args: ['--no-sandbox', '--host-resolver-rules=MAP node.example 127.0.0.1'],
  });
  t.after(async () => {
    await browser.close();
    await node.stop();
    rmSync(dataDir, { recursive: true });
  });
  // 1536 bytes are 1.5 × 1024, the size that the page shows below.
  await node.store.put(recipient().packet(1536));

  const page = await browser.newPage({ locale: 'ru-RU', viewport: { width: 320, height: 800 } });
  page.setDefaultTimeout(15_000);
  const faults: string[] = [];
  // Errors thrown in the page would not fail the test by themselves, so they are gathered and
  // compared at the end.
  page.on('pageerror', (error) => faults.push(error.message));
  // From afar, without TLS.
  await page.goto(`http://node.example:${port}/status?key=secret`);
  const badge = page.getByRole('status');
  await badge.getByText('онлайн, но с неполадкой').waitFor();
  await page.getByText('не задан DD_PUBLIC').waitFor();
  assert.deepEqual(await page.locator('dd').allTextContents(), [
    node.identity.nodeId,
    '0м',
    `v${VERSION}`,
    '1',
    '1.5 КБ',
    '1',
    '0',
    '1',
  ]);

  const said: string[] = [];
  // An open dialog blocks the page until it is answered, so it is accepted at once.
  page.on('dialog', (dialog) => {
    said.push(dialog.message());
    void dialog.accept();
  });
  const user = page.getByRole('textbox');
  const ask = page.getByRole('button', { name: 'Получить код' });
  // A name without a domain brings up the dialog, and the full one after it must not: `said` ends
  // with one message.
  await user.fill('ann');
  await ask.click();
  await user.fill('ann:x.org');
  await ask.click();
  await page.getByText('нажмите, чтобы скопировать').waitFor();
  await page.locator('#code').click();
  await page.locator('#code.copied').waitFor();
  // Pasting into the emptied field shows what really reached the clipboard.
  await user.fill('');
  await user.press('ControlOrMeta+V');
  const copied = await user.inputValue();
  assert.equal(JSON.parse(Buffer.from(copied, 'base64url').toString()).userId, 'ann:x.org');
  assert.deepEqual(said, ['нужен ник вида user:domain']);
  if (process.env.SHOT) await page.screenshot({ path: process.env.SHOT, fullPage: true });

  const blobs = join(dataDir, 'blobs');
  // Without its folder a blob can't be written. The failed `put` is what reveals the fault, and
  // the page must then report it.
  renameSync(blobs, `${blobs}.away`);
  await assert.rejects(node.store.put(recipient().packet(1536)));
  await page.getByText('узел ничего не хранит').waitFor();
  renameSync(`${blobs}.away`, blobs);
  // Has the store check the folder again now that it is back, after which the page returns to the
  // earlier fault.
  await node.store.lookAtDisk();
  await page.getByText('не задан DD_PUBLIC').waitFor();

  await node.stop();
  await badge.getByText('офлайн').waitFor();
  // An offline node keeps its last known numbers on the page. They still count one packet, as the
  // second `put` failed.
  assert.equal(await page.locator('#bytes').textContent(), '1.5 КБ');
  assert.deepEqual(faults, []);
});
