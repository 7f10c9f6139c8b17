/** The application as a process of its own, without a window: it quits when it is told "quit" and prints what the page would hear. */
import { createRecordedShell } from '@tarvesk/desktop-shell/trial';
import { startApplication } from '../src/application.ts';

const [userDataDir = ''] = process.argv.slice(2);
const recorded = createRecordedShell({ userDataDir, onExit: (code) => process.exit(code) });
const { openWindow } = recorded.shell;
recorded.shell.openWindow = (options) => {
  const window = openWindow(options);
  return { ...window, send: (notice, data) => void process.send?.({ notice, data }, () => {}) };
};
process.on('message', () => void recorded.quit());

await startApplication(recorded.shell, {
  page: '',
  preload: '',
  images: '',
  node: process.execPath,
  runner: new URL('../src/runner/server-run.ts', import.meta.url).pathname,
});
