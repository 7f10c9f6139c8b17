/** Finds the picture that suits the tray of each system. */
import { join } from 'node:path';
import type { DesktopShell, TrayImage } from '@tarvesk/desktop-shell';

type Shell = Pick<DesktopShell, 'platform' | 'imageSize'>;

const TRAY = ['tray.png', 'tray.ico', 'icon.png'];
const TRAY_WINDOWS = ['tray.ico', 'tray.png', 'icon.ico', 'icon.png'];

export function iconImage(shell: Shell, folder: string): string | null {
  const file = join(folder, 'icon.png');
  return shell.imageSize(file) ? file : null;
}

export function trayImage(shell: Shell, folder: string): TrayImage | null {
  const { platform } = shell;
  for (const name of platform === 'win32' ? TRAY_WINDOWS : TRAY) {
    const file = join(folder, name);
    const found = shell.imageSize(file);
    if (!found) continue;
    if (platform === 'darwin') return { file, size: 18 };
    return platform === 'win32' && found.width > 32 ? { file, size: 16 } : { file };
  }
  return null;
}
