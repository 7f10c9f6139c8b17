/** Removes a folder, or renames it if that fails: a folder that another user owns must not block an update. */
import { chmod, lstat, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '@tarvesk/basics';

/** Gives the owner back the right to remove a folder. A failure shows when the folder is removed. */
async function chmodTree(path: string): Promise<void> {
  try {
    const stat = await lstat(path);
    if (stat.isSymbolicLink()) return;
    await chmod(path, stat.isDirectory() ? 0o700 : 0o600);
    if (stat.isDirectory()) for (const name of await readdir(path)) await chmodTree(join(path, name));
  } catch {}
}

/** Removes what is at the path, or renames it. False when it is still in the way. */
export async function rmForce(path: string, log: (line: string) => void): Promise<boolean> {
  const remove = () => rm(path, { recursive: true, force: true });
  try {
    await remove().catch(() => chmodTree(path).then(remove));
    return true;
  } catch (reason) {
    const aside = `${path}.stuck-${Date.now()}`;
    try {
      await rename(path, aside);
      log(`не удалось удалить ${path} (${errorMessage(reason)}) — перенёс в ${aside}, удалите вручную`);
      return true;
    } catch {
      log(`⚠ не удалось ни удалить, ни перенести ${path}: ${errorMessage(reason)}`);
      return false;
    }
  }
}
