/** Gives a file a second name on the disk, or copies it where that isn't possible. */
import { constants, copyFileSync, linkSync, rmSync } from 'node:fs';
import { copyFile, link, open } from 'node:fs/promises';

/** Gives a file a second name, or a copy on another disk and on file systems that know no second names. */
export const linkOrCopy = (from: string, to: string): Promise<void> =>
  link(from, to).catch(() => copyFile(from, to, constants.COPYFILE_FICLONE));

/** Makes `to` a second name of `from`, and replaces the file that had it. Only for files that are never changed. */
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

/** Has the disk write the names in a folder. */
export async function syncNames(folder: string): Promise<void> {
  const names = await open(folder, 'r').catch(() => null);
  try {
    await names?.sync();
  } catch {
    // Some systems can't write names to the disk on request.
  } finally {
    await names?.close();
  }
}
