/** Keeps one caller from taking all the searches for other servers that requests without a login may cause. */
import { addressBlock } from '@tarvesk/platform';

const MAX_FOR_CALLER = 10;
const MAX_IN_ALL = 200;

/** Gives null, and does nothing, while too much of the caller's work still runs. */
export type CallerLimit = <T>(caller: string, work: () => Promise<T>) => Promise<T | null>;

export function createCallerLimit(): CallerLimit {
  const running = new Map<string, number>();
  let inAll = 0;
  return async (caller, work) => {
    const network = addressBlock(caller);
    const own = running.get(network) ?? 0;
    if (own >= MAX_FOR_CALLER || inAll >= MAX_IN_ALL) return null;
    running.set(network, own + 1);
    inAll++;
    try {
      return await work();
    } finally {
      inAll--;
      const left = (running.get(network) ?? 1) - 1;
      if (left > 0) running.set(network, left);
      else running.delete(network);
    }
  };
}
