/** Hands a verified package to the system's way of replacing an application. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, copyFile, mkdir, open, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { bundleOf, INSTALL_SCRIPT } from './install-mac.ts';

/** What the updater needs of the desktop application. */
export interface DesktopHost {
  readonly platform: string;
  readonly appVersion: string;
  readonly userDataDir: string;
  openPath(path: string): Promise<void>;
  relaunch(execPath?: string): void;
  exit(code: number): void;
  /** Quits as by the menu, which also ends the homeserver. */
  quit(): void;
  /** Ends the homeserver. To be called before `exit`, which leaves the homeserver running. */
  stopServer(): Promise<unknown>;
}

/** Starts a program that outlives this one. Throws if it doesn't start, so that the application stays open then. */
async function startDetached(program: string, options: readonly string[]): Promise<void> {
  const child = spawn(program, options, { detached: true, stdio: 'ignore', windowsHide: true });
  await once(child, 'spawn');
  child.unref();
}

function runWindowsInstaller(pkg: string): Promise<void> {
  // With these options the installer asks nothing and starts the application again. That of a portable application has
  // to ask for the folder.
  const options = process.env.PORTABLE_EXECUTABLE_FILE ? [] : ['/S', '--updated', '--force-run'];
  return startDetached(pkg, options);
}

/** Replaces the running AppImage: its file can't be written, but another one can take its name. */
async function replaceAppImage(pkg: string, appImage: string): Promise<void> {
  const beside = `${appImage}.new`;
  try {
    await copyFile(pkg, beside);
    await chmod(beside, 0o755);
    // Waits until the copy is on the disk. After a power cut the application could otherwise be an empty file.
    const copy = await open(beside, 'r+');
    await copy.sync().finally(() => copy.close());
    await rename(beside, appImage);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}

async function startMacInstall(pkg: string, folder: string, bundle: string): Promise<void> {
  const work = join(folder, `swap-${Date.now()}`);
  await mkdir(work, { recursive: true });
  const script = join(work, 'install.sh');
  await writeFile(script, INSTALL_SCRIPT, { mode: 0o755 });
  await startDetached('/bin/bash', [script, pkg, work, bundle]);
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
