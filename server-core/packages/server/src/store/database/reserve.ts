/** What takes something away goes on when the disk is full. */
import { createReserve } from '@tarvesk/platform';
import type { StoreCore } from './core.ts';

const BYTES = 4 * 1024 ** 2;
const SQLITE_FULL = 13;

const isDiskFull = (error: unknown): boolean => (Object(error).errcode & 0xff) === SQLITE_FULL;

export function reserveOps({ path, dbPath }: StoreCore) {
  const { keepReserve, freeReserve } = createReserve(`${dbPath}-reserve`, BYTES);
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
