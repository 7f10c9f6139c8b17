/** What takes something away goes on when the disk is full, and so does a start. */
import { createReserve, isDiskFull } from '@tarvesk/platform';
import type { StoreCore } from './core.ts';

const BYTES = 4 * 1024 ** 2;

export const reserveOf = (dbPath: string) => createReserve(`${dbPath}-reserve`, BYTES);

export function reserveOps({ path, dbPath }: StoreCore) {
  const { keepReserve, freeReserve } = reserveOf(dbPath);
  return {
    keepReserve: () => void (path && keepReserve()),

    /** On a full disk the work is tried once more, with the reserve's room. */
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
