/*
 * Runs the window of a node in Chromium and checks that the node lives and ends with the program.
 * At first the port is taken, so the page must say offline and give the reason. Once the port is
 * free, a new window must find the node online, and after quitting nothing may answer there.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import { CHROMIUM, createChromiumShell } from '@tarvesk/desktop-shell/trial';
import { layNodePage } from '../../../../build/desktop/pages.ts';
import { emptyFolder } from '../../../../tests/folder.ts';
import { listen } from '../../../../tests/ports.ts';
import { runNodeWindow } from '../src/window/node-window.ts';

test('a node runs while its window is open, and is shown as offline when nobody can reach it', {
  skip: !CHROMIUM && 'no Chromium on this machine',
}, async (t) => {
  const folder = emptyFolder(t);
  // Holds the port, so that the node cannot listen on it.
  const other = createServer();
  const port = await listen(other);
  // The node takes its settings from the environment, so they must be there before
  // `runNodeWindow`.
  Object.assign(process.env, { DD_BOOT: '0', DD_HOST: '127.0.0.1', DD_PORT: String(port), DD_DATA: folder });
  await layNodePage(join(folder, 'page'));
  const files = {
    page: join(folder, 'page/index.html'),
    preload: join(folder, 'page/preload.cjs'),
    icon: '',
  };

  // On macOS the program stays when its last window has closed.
  const shell = await createChromiumShell({ userDataDir: folder, platform: 'darwin' });
  t.after(shell.quit);
  await runNodeWindow(shell.shell, files);
  const page = await shell.page();
  await page.getByText('offline').waitFor();
  await page.getByText(`port ${port} is in use or forbidden`).waitFor();
  // A node that never started has no id to show.
  assert.equal(await page.locator('#nodeId').textContent(), '…');

  other.close();
  shell.windows[0]?.close();
  // Plays the click on the dock icon, which has to open a window and try the port again.
  for (const activated of shell.listeners.activated) activated();
  const again = await shell.page();
  await again.getByText('online, with a fault').waitFor();
  await again.getByText('DD_PUBLIC is not set').waitFor();
  await again.getByText(`127.0.0.1:${port}`).waitFor();
  if (process.env.SHOT) await again.screenshot({ path: process.env.SHOT });
  assert.deepEqual(shell.faults, []);

  await shell.quit();
  // A refused connection shows that `quit` waited until the node had let go of its port.
  await assert.rejects(fetch(`http://127.0.0.1:${port}/dd/health`));
});
