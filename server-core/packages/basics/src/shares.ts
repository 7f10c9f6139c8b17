/** Shares out what all want at once: so many jobs for each owner and in all; the others wait, and owners take turns. */
import { AppError } from './app-error.ts';

export interface SharesOptions {
  perOwner: number;
  total: number;
  /** How many may wait; the next is refused with status 503. */
  maxWaiting?: number;
  /** How many of them may be one owner's. */
  waitingPerOwner?: number;
}

/** Runs the job when its owner's turn has come. */
export type Shares = <T>(owner: string, job: () => Promise<T>) => Promise<T>;

export function createShares({
  perOwner,
  total,
  maxWaiting = 10_000,
  waitingPerOwner = maxWaiting,
}: SharesOptions): Shares {
  const running = new Map<string, number>();
  /** Owners in the order in which they have their next turn. */
  const queues = new Map<string, (() => void)[]>();
  let inAll = 0;
  let waiting = 0;

  const hasRoom = (owner: string): boolean => inAll < total && (running.get(owner) ?? 0) < perOwner;

  function take(owner: string): void {
    inAll++;
    running.set(owner, (running.get(owner) ?? 0) + 1);
  }

  function giveBack(owner: string): void {
    inAll--;
    const left = (running.get(owner) ?? 1) - 1;
    if (left > 0) running.set(owner, left);
    else running.delete(owner);
    startNext();
  }

  function startNext(): void {
    for (const [owner, queue] of queues) {
      if (inAll >= total) return;
      if (!hasRoom(owner)) continue;
      const start = queue.shift();
      queues.delete(owner);
      if (queue.length > 0) queues.set(owner, queue);
      if (!start) continue;
      waiting--;
      take(owner);
      start();
      return;
    }
  }

  async function turnOf(owner: string): Promise<void> {
    if (hasRoom(owner) && !queues.has(owner)) {
      take(owner);
      return;
    }
    const isFull = waiting >= maxWaiting || (queues.get(owner)?.length ?? 0) >= waitingPerOwner;
    if (isFull) throw new AppError('Слишком много запросов сразу', { status: 503 });
    waiting++;
    await new Promise<void>((start) => {
      const queue = queues.get(owner);
      if (queue) queue.push(start);
      else queues.set(owner, [start]);
    });
  }

  return async (owner, job) => {
    await turnOf(owner);
    try {
      return await job();
    } finally {
      giveBack(owner);
    }
  };
}
