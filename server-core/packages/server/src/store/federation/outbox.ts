/** Requests to other homeservers that wait for another try: a list in memory with its copy on disk. */
import type { StoreCore } from '../database/core.ts';

interface Waiting {
  readonly id: string;
  readonly domain: string;
  /** When it was queued; expiry counts from here. */
  readonly at: number;
  attempts: number;
}

export interface PostItem extends Waiting {
  readonly kind?: undefined;
  readonly path: string;
  readonly body: Record<string, unknown>;
  /** The sender has been told that the other server is silent. */
  staleSent?: boolean;
}

export interface MediaItem extends Waiting {
  readonly kind: 'media';
  readonly mediaId: string;
}

export type OutboxItem = PostItem | MediaItem;

export function outboxOps(core: StoreCore) {
  const save = (items: readonly OutboxItem[]): void => core._meta('outbox', JSON.stringify(items));

  /** The drain changes items in place while others come and go, so the objects stay the same. */
  function keepOnly(items: OutboxItem[]): number {
    const dropped = core.outbox.length - items.length;
    if (!dropped) return 0;
    save(items);
    core.outbox = items;
    return dropped;
  }

  return {
    enqueueOutbox(item: OutboxItem): void {
      save([...core.outbox, item]);
      core.outbox.push(item);
    },

    /** The list itself: walk a copy when the event loop runs in between. */
    outboxAll: (): OutboxItem[] => core.outbox,

    removeOutbox(id: string): void {
      keepOnly(core.outbox.filter((item) => item.id !== id));
    },

    /** Changes the list only. Many changes then share one `saveOutbox`, before any reply that relies on them. */
    stageOutbox(item: OutboxItem | null, removedIds: readonly string[] = []): void {
      if (removedIds.length) core.outbox = core.outbox.filter(({ id }) => !removedIds.includes(id));
      if (item) core.outbox.push(item);
    },

    saveOutbox: (): void => save(core.outbox),

    pruneOutbox(cutoffMs: number, onDrop: ((item: OutboxItem) => void) | null = null): number {
      const expired = onDrop ? core.outbox.filter((item) => item.at < cutoffMs) : [];
      const dropped = keepOnly(core.outbox.filter((item) => item.at >= cutoffMs));
      for (const item of expired) {
        try {
          onDrop?.(item);
        } catch {
          // The items are gone already; one notice that fails must not cost the others theirs.
        }
      }
      return dropped;
    },
  };
}
