/** Orders downloads: what the user looks at now comes first, and nothing is downloaded twice at once. */
import { cancelledError } from './media-pump.ts';

/**
 * How urgent a download is. 2: for an open player or viewer. 1: visible on screen. 0: background. -1: background that has waited.
 */
export type DownloadTier = -1 | 0 | 1 | 2;

export interface MediaQueueOptions {
  readonly concurrency?: number;
  readonly demoteMs?: number;
  readonly now?: () => number;
}

interface Job {
  readonly key: string;
  prio: DownloadTier;
  readonly download: () => unknown;
  readonly result: PromiseWithResolvers<unknown>;
}

export class MediaQueue {
  private readonly concurrency: number;
  private readonly demoteMs: number;
  private readonly now: () => number;
  /** Waiting downloads. Those of one tier start in this order: mostly the newest first. */
  private pending: Job[] = [];
  private readonly active = new Map<string, Job>();
  private demotedAt: number;

  constructor({ concurrency = 3, demoteMs = 200, now = Date.now }: MediaQueueOptions = {}) {
    this.concurrency = concurrency;
    this.demoteMs = demoteMs;
    this.now = now;
    this.demotedAt = now();
  }

  get size(): number {
    return this.pending.length + this.active.size;
  }

  /** Adds a download. If one with this key waits or runs already, this call gets its result. */
  enqueue<T>(key: string, prio: DownloadTier, download: () => T | Promise<T>): Promise<T> {
    const waiting = this.find(key);
    if (waiting) waiting.prio = prio > waiting.prio ? prio : waiting.prio;
    const known = this.active.get(key) ?? waiting;
    if (known) return known.result.promise as Promise<T>;

    const job = { key, prio, download, result: Promise.withResolvers<unknown>() };
    this.demote();
    this.insert(job);
    this.start();
    return job.result.promise as Promise<T>;
  }

  /** Cancels a waiting download. False when it has started already, or when there is none. */
  cancel(key: string): boolean {
    const job = this.take(key);
    job?.result.reject(cancelledError());
    return job !== undefined;
  }

  /** Moves a waiting download up to a higher tier. */
  bump(key: string, prio: DownloadTier): boolean {
    const waiting = this.find(key);
    if (!waiting || waiting.prio >= prio) return false;
    this.take(key);
    waiting.prio = prio;
    this.insert(waiting);
    return true;
  }

  private find(key: string): Job | undefined {
    return this.pending.find((job) => job.key === key);
  }

  private take(key: string): Job | undefined {
    const job = this.find(key);
    this.pending = this.pending.filter((other) => other !== job);
    return job;
  }

  private insert(job: Job): void {
    const before = this.pending.findIndex(({ prio }) => prio <= job.prio);
    this.pending.splice(before < 0 ? this.pending.length : before, 0, job);
  }

  private demote(): void {
    const now = this.now();
    if (now - this.demotedAt < this.demoteMs) return;
    this.demotedAt = now;
    for (const job of this.pending) if (job.prio === 0) job.prio = -1;
  }

  private start(): void {
    while (this.active.size < this.concurrency && this.pending.length > 0) {
      const highest = this.pending.reduce((top, { prio }) => Math.max(top, prio), -1);
      const job = this.pending.find(({ prio }) => prio === highest);
      if (!job) return;
      this.take(job.key);
      this.active.set(job.key, job);
      void this.run(job);
    }
  }

  private async run(job: Job): Promise<void> {
    try {
      job.result.resolve(await job.download());
    } catch (error) {
      job.result.reject(error);
    }
    this.active.delete(job.key);
    this.start();
  }
}
