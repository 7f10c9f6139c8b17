/** Hands a verified package to the system's way of replacing an application. */
import { spawn } from 'node:child_process';
import { chmodSync, copyFileSync, renameSync, rmSync } from 'node:fs';
import type { DesktopHost } from './host.ts';
import { bundleOf, startMacInstall } from './install-mac.ts';

function runWindowsInstaller(pkg: string): void {
  // Silent, into the present folder, and the application started again. A portable one has to ask where to.
  const options = process.env.PORTABLE_EXECUTABLE_FILE ? [] : ['/S', '--updated', '--force-run'];
  spawn(pkg, options, { detached: true, stdio: 'ignore', windowsHide: true }).unref();
}

/** A running program's file can't be written, but another can take its name. */
function replaceAppImage(pkg: string, appImage: string): void {
  const beside = `${appImage}.new`;
  try {
    copyFileSync(pkg, beside);
    chmodSync(beside, 0o755);
    renameSync(beside, appImage);
  } catch (error) {
    rmSync(beside, { force: true });
    throw error;
  }
}

export async function installPackage(pkg: string, folder: string, host: DesktopHost): Promise<void> {
  const { APPIMAGE } = process.env;
  const bundle = bundleOf(process.execPath);
  if (host.platform === 'win32') {
    runWindowsInstaller(pkg);
    host.quit();
  } else if (host.platform === 'linux' && APPIMAGE) {
    replaceAppImage(pkg, APPIMAGE);
    await host.stopServer();
    host.relaunch(APPIMAGE);
    host.exit(0);
  } else if (host.platform === 'darwin' && bundle) {
    startMacInstall(pkg, folder, bundle);
    host.quit();
  } else await host.openPath(pkg);
}
