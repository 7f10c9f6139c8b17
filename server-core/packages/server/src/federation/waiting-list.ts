/** The outbox's list with its copy on disk, which is one value: changes that come close together share a write. */
import { randomHex } from '@tarvesk/crypto/bytes';
import { AppError } from '@tarvesk/platform';
import type { MediaItem, OutboxItem, PostItem, Store } from '../store/index.ts';

/** Writing a long list stops everything else, so it may take only this part of the time. */
const PAUSE_PER_WRITE = 10;
const LONGEST_PAUSE_MS = 500;

/**
 * What one sender may have waiting before further requests are refused: the whole list is one value, and a few large
 * messages to a server that is down would slow every write of it for everybody.
 */
const MAX_WAITING_PER_SENDER = 16 * 1024 * 1024;

interface WaitingListNeeds {
  store: Pick<Store, '_together' | 'outboxAll' | 'stageOutbox' | 'saveOutbox' | 'pruneOutbox'>;
  now: () => number;
}

type WaitingPost = Pick<PostItem, 'domain' | 'path' | 'body'>;
type WaitingCopy = Pick<MediaItem, 'kind' | 'domain' | 'mediaId'>;

export function createWaitingList({ store, now }: WaitingListNeeds) {
  let nextWrite: Promise<void> | undefined;
  let restUntil = 0;
  /** Requests whose first attempt still runs without their sender, each with its server. */
  const underway = new Map<string, string>();
  const sizes = new WeakMap<object, number>();

  function sizeOf(body: object): number {
    const size = sizes.get(body) ?? JSON.stringify(body).length;
    sizes.set(body, size);
    return size;
  }

  function assertRoomFor({ body: { from } }: WaitingPost): void {
    if (!from) return;
    let waiting = 0;
    for (const item of store.outboxAll()) {
      if (item.kind !== 'media' && item.body.from === from) waiting += sizeOf(item.body);
    }
    if (waiting > MAX_WAITING_PER_SENDER) throw new AppError(`у ${from} слишком много ждёт отправки`);
  }

  const write = (): Promise<void> =>
    store._together(() => {
      const started = performance.now();
      try {
        store.saveOutbox();
      } finally {
        const ended = performance.now();
        restUntil = ended + Math.min(LONGEST_PAUSE_MS, (ended - started) * PAUSE_PER_WRITE);
      }
    });

  /** Resolves when everything that has changed so far is on disk. */
  function saved(): Promise<void> {
    nextWrite ??= new Promise<void>((resolve) => {
      const pause = restUntil - performance.now();
      if (pause < 1) setImmediate(resolve);
      else setTimeout(resolve, pause);
    }).then(() => {
      nextWrite = undefined;
      return write();
    });
    return nextWrite;
  }

  /** Not waited for: after a crash the request goes out once more, and its receiver knows it already. */
  function remove(ids: readonly string[], onError: (error: unknown) => void): void {
    if (ids.length === 0) return;
    store.stageOutbox(null, ids);
    saved().catch(onError);
  }

  async function settle({ id, domain }: OutboxItem, settled: Promise<boolean>): Promise<void> {
    underway.set(id, domain);
    const isDone = await settled.catch(() => false);
    underway.delete(id);
    if (isDone) remove([id], () => {});
  }

  return {
    saved,
    remove,
    all: (): readonly OutboxItem[] => store.outboxAll(),

    /** Without requests that are being sent anyway. */
    due: (): OutboxItem[] => store.outboxAll().filter(({ id }) => !underway.has(id)),
    /** How many attempts at this server go on without their sender. */
    overdue: (domain: string): number => [...underway.values()].filter((one) => one === domain).length,
    has: (item: OutboxItem): boolean => store.outboxAll().includes(item),

    /**
     * Fails, and forgets the request again, when it could not be written. `replaced` are ids that it makes void.
     * `settled` tells whether an attempt that still runs has made the request needless.
     */
    async add(
      post: WaitingPost | WaitingCopy,
      replaced: readonly string[] = [],
      settled?: Promise<boolean>,
    ): Promise<void> {
      const item: OutboxItem = { id: randomHex(8), ...post, at: now(), attempts: 1 };
      if (settled) void settle(item, settled);
      if (!('kind' in post)) assertRoomFor(post);
      store.stageOutbox(item, replaced);
      try {
        await saved();
      } catch (error) {
        store.stageOutbox(null, [item.id]);
        throw error;
      }
    },

    /** When the oldest request to this server was queued; 0 when none waits. Media copies say nothing about it. */
    oldest(domain: string): number {
      let oldest = 0;
      for (const item of store.outboxAll()) {
        if (item.domain === domain && item.kind !== 'media' && (!oldest || item.at < oldest))
          oldest = item.at;
      }
      return oldest;
    },

    prune: (cutoffMs: number, onDrop: (item: OutboxItem) => void): number =>
      store.pruneOutbox(cutoffMs, onDrop),
  };
}

export type WaitingList = ReturnType<typeof createWaitingList>;
