/** Tells how much room a disk has, recognises the errors of a full one, and keeps a reserve for that moment. */
import { existsSync, rmSync, statfsSync, writeFileSync } from 'node:fs';

/** The system's error codes for a full disk. SQLite has its own, in the last byte of `errcode`. */
const FULL: ReadonlySet<unknown> = new Set(['ENOSPC', 'EDQUOT', 'EFBIG']);
const SQLITE_FULL = 13;

export function isDiskFull(error: unknown): error is Error {
  const { code, errcode } = Object(error);
  return error instanceof Error && (FULL.has(code) || (errcode & 0xff) === SQLITE_FULL);
}

export function diskOf(folder: string) {
  const { bavail, blocks, bsize } = statfsSync(folder);
  return { free: bavail * bsize, total: blocks * bsize };
}

/**
 * Keeps a reserve: a file that only takes up room. On a full disk it is deleted first, since deleting records needs
 * some room, too.
 */
export const createReserve = (file: string, bytes: number) => ({
  keepReserve(): void {
    try {
      if (!existsSync(file)) writeFileSync(file, Buffer.alloc(bytes, 1), { mode: 0o600 });
    } catch {
      // The disk has no room for the reserve now. The next call tries again.
      rmSync(file, { force: true });
    }
  },

  /** Deletes the reserve. False when there is none. */
  freeReserve(): boolean {
    if (!existsSync(file)) return false;
    rmSync(file);
    return true;
  },
});
