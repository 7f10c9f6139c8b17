/** A node as an ordinary application: it runs while its window is open. */

import { errorMessage } from '@tarvesk/basics';
import type { DesktopShell, ShellWindow } from '@tarvesk/desktop-shell';
import { type NodeHandle, startNode } from '../start-node.ts';

export interface NodeWindowFiles {
  readonly page: string;
  readonly preload: string;
  readonly icon: string;
}

/** What the window shows of the node. For a node that could not start that is only `fault`, the reason. */
function statusOf(node: NodeHandle | string | undefined) {
  if (typeof node === 'string') return { fault: node };
  if (!node?.server.listening) return { fault: null };
  const { identity, port, host, dataDir, startedAt, store } = node;
  return {
    nodeId: identity.nodeId,
    address: `${host ?? '*'}:${port}`,
    fault: node.getFault(),
    dataDir,
    uptimeMs: Date.now() - startedAt,
    ...store.stats(),
  };
}

export async function runNodeWindow(shell: DesktopShell, files: NodeWindowFiles): Promise<void> {
  const { page, preload, icon } = files;
  let window: ShellWindow | undefined;
  let node: Promise<NodeHandle | string> | undefined;
  /** Resolves when the former node has given up its port and data folder. */
  let stopped = Promise.resolve();

  if (!shell.singleInstance(show)) return shell.quit();
  await shell.whenReady();
  try {
    if (shell.platform === 'darwin') shell.setDockIcon(icon);
  } catch {
    // The icon could not be set. The node also runs without it.
  }

  /** Starts the node. Returns the reason when it can't start. */
  async function start(): Promise<NodeHandle | string> {
    await stopped;
    try {
      return await startNode();
    } catch (error) {
      console.error(`[deaddrop] не удалось запустить узел: ${errorMessage(error)}`);
      return errorMessage(error);
    }
  }

  function stop(): Promise<void> {
    const running = node;
    node = undefined;
    if (running) {
      stopped = running
        .then((started) => (typeof started === 'string' ? undefined : started.stop()))
        .catch(() => {});
    }
    return stopped;
  }

  function open(): void {
    node ??= start();
    window = shell.openWindow({
      title: 'Tarvesk — узел-тайник',
      width: 540,
      height: 480,
      page,
      preload,
      icon,
    });
  }

  function show(): void {
    if (window?.isDestroyed()) open();
    else window?.show();
  }

  shell.handle('status', async () => statusOf(await node));
  open();
  shell.onActivate(show);
  shell.onAllWindowsClosed(() => {
    if (shell.platform === 'darwin') void stop();
    else shell.quit();
  });
  shell.onBeforeQuit(stop);
}
