/** A second name for a file on the disk, where that works; else a copy. */
import { constants } from 'node:fs';
import { copyFile, link, open } from 'node:fs/promises';

/** The other folder may be on another disk, and not every file system has links. */
export const linkOrCopy = (from: string, to: string): Promise<void> =>
  link(from, to).catch(() => copyFile(from, to, constants.COPYFILE_FICLONE));

export async function syncFile(path: string): Promise<void> {
  const file = await open(path, 'r+');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
