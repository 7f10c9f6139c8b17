/** Hands a verified package to the system's way of replacing an application. */
import { chmod, copyFile, open, rename, rm } from 'node:fs/promises';
import type { DesktopHost } from './host.ts';
import { bundleOf, startMacInstall } from './install-mac.ts';
import { startDetached } from './start-detached.ts';

function runWindowsInstaller(pkg: string): Promise<void> {
  // Silent, into the present folder, and the application started again. A portable one has to ask where to.
  const options = process.env.PORTABLE_EXECUTABLE_FILE ? [] : ['/S', '--updated', '--force-run'];
  return startDetached(pkg, options);
}

/** A running program's file can't be written, but another can take its name. */
async function replaceAppImage(pkg: string, appImage: string): Promise<void> {
  const beside = `${appImage}.new`;
  try {
    await copyFile(pkg, beside);
    await chmod(beside, 0o755);
    // After a power cut the name would otherwise lead to an empty file.
    const copy = await open(beside, 'r+');
    await copy.sync().finally(() => copy.close());
    await rename(beside, appImage);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}

export async function installPackage(pkg: string, folder: string, host: DesktopHost): Promise<void> {
  const { APPIMAGE } = process.env;
  const bundle = bundleOf(process.execPath);
  if (host.platform === 'win32') {
    await runWindowsInstaller(pkg);
    host.quit();
  } else if (host.platform === 'linux' && APPIMAGE) {
    await replaceAppImage(pkg, APPIMAGE);
    await host.stopServer();
    host.relaunch(APPIMAGE);
    host.exit(0);
  } else if (host.platform === 'darwin' && bundle) {
    await startMacInstall(pkg, folder, bundle);
    host.quit();
  } else await host.openPath(pkg);
}
