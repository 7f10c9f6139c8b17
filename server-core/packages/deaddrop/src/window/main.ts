/** The node's desktop application, as the system starts it. */
import { fileURLToPath } from 'node:url';
import { createElectronShell } from '@tarvesk/desktop-shell/electron';
import { outliveLog } from '@tarvesk/platform/outlive-log';
import { runNodeWindow } from './node-window.ts';

outliveLog();
// An error that a stranger's connection causes must not end the node.
process.on('uncaughtException', (error) => console.error(`⚠ uncaughtException: ${error.message}`));
process.on('unhandledRejection', (reason) => console.error(`⚠ unhandledRejection: ${reason}`));

const shell = createElectronShell();
const file = (path: string): string => fileURLToPath(new URL(`../../${path}`, import.meta.url));

// Nothing waits for this call: Electron becomes ready only once this module has run to its end.
runNodeWindow(shell, {
  page: file('page/index.html'),
  preload: file('page/preload.cjs'),
  icon: file('build/icon.png'),
}).catch((error: unknown) => {
  console.error(error);
  shell.exit(1);
});
