/** The tray icon, by which the operator reaches the application while its window is closed. */
import type { DesktopShell, MenuItem, ShellTray } from '@tarvesk/desktop-shell';
import { trayImage } from './images.ts';

export type Tray = ReturnType<typeof buildTray>;

export function buildTray(shell: DesktopShell, images: string, menu: () => MenuItem[], open: () => void) {
  const tray = createTray(shell, images);
  let shown = '';
  function refresh(): void {
    const items = menu();
    const texts = JSON.stringify(items);
    // An unchanged menu isn't set again: that would close it under the pointer.
    if (texts === shown) return;
    shown = texts;
    tray?.setMenu(items);
  }
  refresh();
  tray?.onClick(open);
  /** `exists` is false where the system has no tray. */
  return { exists: tray !== null, refresh };
}

function createTray(shell: DesktopShell, images: string): ShellTray | null {
  try {
    return shell.createTray(trayImage(shell, images), 'Tarvesk-Server');
  } catch {
    return null;
  }
}
