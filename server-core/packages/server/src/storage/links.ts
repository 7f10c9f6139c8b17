/** A second name for a file on the disk, where that works; else a copy. */
import { constants, copyFileSync, linkSync, rmSync } from 'node:fs';
import { copyFile, link, open } from 'node:fs/promises';

/** The other folder may be on another disk, and not every file system has links. */
export const linkOrCopy = (from: string, to: string): Promise<void> =>
  link(from, to).catch(() => copyFile(from, to, constants.COPYFILE_FICLONE));

/** The same at once, in the place of what `to` was. For files that are replaced and never changed. */
export function replaceByLink(from: string, to: string): void {
  rmSync(to, { force: true });
  try {
    linkSync(from, to);
  } catch {
    copyFileSync(from, to);
  }
}

export async function syncFile(path: string): Promise<void> {
  const file = await open(path, 'r+');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

/** As `syncFile` for the names in a folder, on systems that let one be opened. */
export async function syncNames(folder: string): Promise<void> {
  const names = await open(folder, 'r').catch(() => null);
  try {
    await names?.sync();
  } catch {
    // Only some systems offer this.
  } finally {
    await names?.close();
  }
}
