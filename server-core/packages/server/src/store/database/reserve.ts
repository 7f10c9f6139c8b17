/**
 * A file that keeps some room on the disk. When the disk is full it is deleted, so that the homeserver can still start
 * and users can still delete something.
 */
import { createReserve, isDiskFull } from '@tarvesk/platform';
import type { StoreCore } from './core.ts';

const BYTES = 4 * 1024 ** 2;

export const reserveOf = (dbPath: string) => createReserve(`${dbPath}-reserve`, BYTES);

export function reserveOps({ path, dbPath }: StoreCore) {
  const { keepReserve, freeReserve } = reserveOf(dbPath);
  return {
    keepReserve: () => void (path && keepReserve()),

    /** Runs `work`. If the disk is full, deletes the reserve file and runs it once more. */
    async makingRoom<T>(work: () => Promise<T>): Promise<T> {
      try {
        return await work();
      } catch (error) {
        if (!isDiskFull(error) || !freeReserve()) throw error;
        return work();
      }
    },
  };
}
