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

/** Writes a file with exactly this `mode`, whatever the process's umask is and whatever mode an older file had. */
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

/** Replaces a file. On Windows a virus scanner may hold the new file for a moment, so it is tried for half a second. */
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

/** Syncs a folder, so that a renamed file in it survives a power cut. */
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

/**
 * Reads a file. Undefined only if the file is missing. An unreadable one throws, or the program would take it for
 * missing and overwrite it.
 */
export function readBytesIfPresent(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return undefined;
    // For a bad spot on the disk, the system's message doesn't say which file was read. So the path is added.
    if (error instanceof Error && !('path' in error)) error.message = `${path}: ${error.message}`;
    throw error;
  }
}

export const readIfPresent = (path: string): string | undefined => readBytesIfPresent(path)?.toString();
