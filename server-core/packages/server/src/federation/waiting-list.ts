/** What waits for other homeservers, within bounds, and which of it is being sent anyway. */
import { randomHex } from '@tarvesk/crypto/bytes';
import { AppError, errorMessage } from '@tarvesk/platform';
import type {
  ChatSetting,
  FederationStore,
  MediaItem,
  OutboxItem,
  PlacedPost,
  Store,
} from '../store/index.ts';
import { LATEST_COUNTS, signedAt } from './attempt.ts';

/**
 * What one user may have waiting before further requests are refused, so that a few of them cannot fill the disk while
 * a server is down. Receipts to each server, and notices that name no sender, have as much for themselves.
 */
const MAX_WAITING = 16 * 1024 * 1024;

interface WaitingListNeeds {
  store: FederationStore & Pick<Store, '_together'>;
  now: () => number;
  log: (line: string) => void;
}

type Waiting = ChatSetting | Pick<MediaItem, 'kind' | 'domain' | 'mediaId'>;

export function createWaitingList({ store, now, log }: WaitingListNeeds) {
  /** Requests whose first attempt still runs without their sender, each with its server. */
  const underway = new Map<string, string>();

  /** Not waited for: after a crash the request goes out once more, and its receiver knows it already. */
  async function settle(id: string, stored: Promise<void>, settled: Promise<boolean>): Promise<void> {
    try {
      await stored;
      if (await settled) store.removeOutbox(id);
    } catch {
      // It stays on the list, and is tried again.
    } finally {
      underway.delete(id);
    }
  }

  /** Delivered later, what waits would undo it. */
  function removeOvertaken(post: ChatSetting): void {
    if (LATEST_COUNTS.has(post.path)) store.removeOvertaken(post);
    else store.removeErased(post, signedAt(post.body));
  }

  return {
    /** After a newer setting has arrived. */
    forgetOvertaken(post: ChatSetting): void {
      try {
        removeOvertaken(post);
      } catch {
        // Its receiver refuses the older one by its time.
      }
    },

    /** How many attempts at this server go on without their sender. */
    overdue: (domain: string): number => [...underway.values()].filter((one) => one === domain).length,

    /**
     * Resolves with the item's id once the request is safely on disk, and fails when it may not or cannot be kept.
     * `settled` tells whether an attempt that still runs has made the request needless.
     */
    async add(waiting: Waiting, settled?: Promise<boolean>): Promise<string> {
      const item: OutboxItem = { id: randomHex(8), ...waiting, at: now(), attempts: 1 };
      if (settled) underway.set(item.id, item.domain);
      const stored = store._together(() => {
        if (store.outboxBytes(item) > MAX_WAITING) throw new AppError('слишком много ждёт отправки');
        if (item.kind !== 'media') removeOvertaken(item);
        else if (store.hasOutboxCopy(item.domain, item.mediaId)) return;
        store.enqueueOutbox(item);
      });
      if (settled) void settle(item.id, stored, settled);
      await stored;
      return item.id;
    },

    /** After another try, which made the item needless or did not. */
    tried({ id, domain }: OutboxItem, isDone: boolean): void {
      try {
        if (isDone) store.removeOutbox(id);
        else store.countOutboxTry(id);
      } catch (error) {
        // On a full disk it stays and goes out again, which its receiver notices; what is behind it has its turn.
        log(`[federation] ⚠ очередь исходящих → ${domain}: ${errorMessage(error)}`);
      }
    },

    copies: (): MediaItem[] => store.outboxCopies().filter(({ id }) => !underway.has(id)),

    /** One server's requests in their order, without what comes meanwhile or is being sent anyway. */
    *walk(domain: string, end: number): Generator<PlacedPost> {
      let item = store.nextOutbox(domain, 0, end);
      for (; item; item = store.nextOutbox(domain, item.place, end)) if (!underway.has(item.id)) yield item;
    },
  };
}

export type WaitingList = ReturnType<typeof createWaitingList>;
