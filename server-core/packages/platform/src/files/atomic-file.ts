/** Writes whole files: after a crash at any moment a file has its old content or the new, never a part. */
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

/** Writes a file. It gets exactly this `mode`, whatever the process's umask and the replaced file's mode were. */
export function writeFileAtomic(path: string, data: string | Uint8Array, mode = 0o600): void {
  const temporary = `${path}.${randomHex(6)}.tmp`;
  try {
    writeFileSync(temporary, data, { flag: 'wx', mode, flush: true });
    chmodSync(temporary, mode);
    replaceFile(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  syncFolder(dirname(path));
}

const HELD_TRIES = 25;
const HELD_MS = 20;

/** Replaces a file. On Windows it tries for half a second, since virus scanners open each new file for a moment. */
export function replaceFile(from: string, to: string): void {
  for (let tries = process.platform === 'win32' ? HELD_TRIES : 1; ; ) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      tries -= 1;
      if (tries === 0) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, HELD_MS);
    }
  }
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
    // Some systems can't sync a folder. The new file is complete and in place all the same.
  }
}

/** Reads a file. Undefined only if it is missing: an unreadable one throws, else the program would overwrite it. */
export function readBytesIfPresent(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return undefined;
    // For a bad spot on the disk the system says only "i/o error, read", without the file's name.
    if (error instanceof Error && !('path' in error)) error.message = `${path}: ${error.message}`;
    throw error;
  }
}

export const readIfPresent = (path: string): string | undefined => readBytesIfPresent(path)?.toString();
