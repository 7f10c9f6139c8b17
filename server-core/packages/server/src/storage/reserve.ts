/**
 * A little room for the moment when the disk is full. A file may leave it only after the index on disk has said where the
 * file is now, and even that one line needs room.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { incomingFolder, type StorageCore } from './core.ts';

const BYTES = 1024 ** 2;

export const reserveOps = (core: StorageCore) => {
  const file = (): string => join(incomingFolder(core.paths[0] ?? ''), 'reserve');
  return {
    keepReserve(): void {
      try {
        if (!existsSync(file())) writeFileSync(file(), Buffer.alloc(BYTES, 1), { mode: 0o600 });
      } catch {
        // Kept once there is room again.
        rmSync(file(), { force: true });
      }
    },

    /** Saves the index, on a full disk with the reserve's room. */
    commitOnFullDisk(): void {
      try {
        core.media.commit();
      } catch (error) {
        if (!existsSync(file())) throw error;
        rmSync(file());
        core.media.commit();
      }
    },
  };
};

export type Reserve = ReturnType<typeof reserveOps>;
