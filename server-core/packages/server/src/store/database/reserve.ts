/** A little room for the moment when the disk is full: whoever takes something away has to write that down first. */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import type { StoreCore } from './core.ts';

const BYTES = 4 * 1024 ** 2;
const SQLITE_FULL = 13;

const isDiskFull = (error: unknown): boolean => (Object(error).errcode & 0xff) === SQLITE_FULL;

export function reserveOps(core: StoreCore) {
  const file = `${core.dbPath}-reserve`;
  return {
    keepReserve(): void {
      try {
        if (core.path && !existsSync(file)) writeFileSync(file, Buffer.alloc(BYTES, 1), { mode: 0o600 });
      } catch {
        // Kept once there is room again.
        rmSync(file, { force: true });
      }
    },

    /** For what takes something away: on a full disk it is tried once more, with the reserve's room. */
    async makingRoom<T>(work: () => Promise<T>): Promise<T> {
      try {
        return await work();
      } catch (error) {
        if (!isDiskFull(error) || !existsSync(file)) throw error;
        rmSync(file);
        return work();
      }
    },
  };
}
