/** The desktop application, as the system starts it. */
import { fileURLToPath } from 'node:url';
import { createElectronShell } from '@tarvesk/desktop-shell/electron';
import { startApplication } from './application.ts';

const shell = createElectronShell();
const file = (path: string): string => fileURLToPath(new URL(`../${path}`, import.meta.url));

// Nothing is awaited here, since Electron becomes ready only once this module has run to its end.
startApplication(shell, {
  page: file('page/index.html'),
  preload: file('page/preload.cjs'),
  images: file('build'),
  // The homeserver runs in the Node that it was tested with, not in Electron's.
  node: file(process.platform === 'win32' ? 'node/node.exe' : 'node/node'),
  runner: file('src/runner/server-run.js'),
}).catch((error: unknown) => {
  console.error(error);
  shell.exit(1);
});
