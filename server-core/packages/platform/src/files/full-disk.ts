/** The room on a disk, what is known of a full one, and a little room for that moment. */
import { existsSync, rmSync, statfsSync, writeFileSync } from 'node:fs';

/** Of files, and of the database engine in its last byte. */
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

/** Whoever takes something away has to write that down first. */
export const createReserve = (file: string, bytes: number) => ({
  keepReserve(): void {
    try {
      if (!existsSync(file)) writeFileSync(file, Buffer.alloc(bytes, 1), { mode: 0o600 });
    } catch {
      // Kept once there is room again.
      rmSync(file, { force: true });
    }
  },

  /** Gives its room away. False when there is none. */
  freeReserve(): boolean {
    if (!existsSync(file)) return false;
    rmSync(file);
    return true;
  },
});
