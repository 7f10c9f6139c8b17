/** Whole files: a crash at any point of a write leaves the old content or the new, never a part. */
import {
  chmodSync,
  closeSync,
  fsyncSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { randomHex } from '@tarvesk/crypto/bytes';

/** The file ends with exactly this mode, whatever the process's umask and the replaced file's mode were. */
export function writeFileAtomic(path: string, data: string | Uint8Array, mode = 0o600): void {
  const temporary = `${path}.${randomHex(6)}.tmp`;
  try {
    writeFileSync(temporary, data, { flag: 'wx', mode, flush: true });
    chmodSync(temporary, mode);
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  syncFolder(dirname(path));
}

/** Makes the rename itself survive a power cut, on systems that let a folder be opened. */
export function syncFolder(path: string): void {
  try {
    const folder = openSync(path, 'r');
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch {
    // The new file is complete and in place; only some systems offer more than that.
  }
}

/** Only a missing file counts as none: one that can't be read now would be overwritten by the next write. */
export function readIfPresent(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return undefined;
    throw error;
  }
}
