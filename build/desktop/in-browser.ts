/** The desktop programs in an installed Chromium, for development. Closing its window, or Ctrl+C, ends them. */
import { join } from 'node:path';
import type { DesktopShell } from '@tarvesk/desktop-shell';
import { createChromiumShell } from '@tarvesk/desktop-shell/trial';
import type { Application } from './applications.ts';

const ROOT = join(import.meta.dirname, '../..');

/**
 * Hands the laid-out page to the chosen program. Each program's module is imported in its own
 * branch, so the other one is never loaded here.
 */
async function start(name: string, shell: DesktopShell, folder: string): Promise<void> {
  const page = { page: join(folder, 'index.html'), preload: join(folder, 'preload.cjs') };
  const images = join(ROOT, 'app/build');
  if (name === 'node') {
    const { runNodeWindow } = await import('@tarvesk/deaddrop/window');
    return runNodeWindow(shell, { ...page, icon: join(images, 'icon.png') });
  }
  const { startApplication } = await import('@tarvesk/app');
  // The runner is the TypeScript source in the checkout, run by the same Node.js as this process,
  // where a laid-out program has its compiled `.js`.
  const runner = join(ROOT, 'app/src/runner/server-run.ts');
  return startApplication(shell, { ...page, images, node: process.execPath, runner });
}

export async function runInBrowser({ name, layPage, version }: Application): Promise<void> {
  // The ending `-page` keeps this folder apart from that of `layApplication`, which deletes and
  // refills `dist/desktop-code/homeserver` or `dist/desktop-code/node`.
  const folder = join(ROOT, 'dist/desktop-code', `${name}-page`);
  await layPage(folder);
  const trial = await createChromiumShell({
    headless: false,
    appVersion: version(),
    userDataDir: join(ROOT, 'data/desktop'),
    onExit: (code) => process.exit(code),
  });
  // Set before the program starts, so that Ctrl+C during a slow start goes through `trial.quit()`
  // too.
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => void trial.quit());
  console.log('The program runs until its window is closed, or Ctrl+C is pressed.');
  await start(name, trial.shell, folder);
  (await trial.page()).on('close', () => void trial.quit());
}
