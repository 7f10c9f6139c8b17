/** What waits for other homeservers, and which of it is being sent anyway. */

import { errorMessage, OwnerTree } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { type Intake, peerPays, userPays } from '../accounts/intake.ts';
import {
  type ChatSetting,
  causerOf,
  type FederationStore,
  isLasting,
  lineOf,
  type MediaItem,
  type OutboxItem,
  type PostItem,
  type QueuedPost,
  type Store,
} from '../store/index.ts';
import { LATEST_COUNTS, SEND, writtenAt } from './attempt.ts';
import { withoutContent } from './room-event-now.ts';

/** Attempts at one server that nobody waits for any more. */
const MAX_OVERDUE = 80;

interface WaitingListNeeds {
  intake: Pick<Intake, 'records' | 'needful'>;
  store: FederationStore & Pick<Store, '_together'>;
  now: () => number;
  log: (line: string) => void;
}

interface Underway {
  readonly domain: string;
  readonly line: string;
  /** The user for whom it is, when it is a message. */
  readonly message: string | null;
  /** Nobody waits for it any more. */
  isOverdue: boolean;
}

type Waiting = ChatSetting | Pick<MediaItem, 'kind' | 'domain' | 'mediaId'>;

export type Request = Pick<PostItem, 'id' | 'domain' | 'path' | 'body'>;

export function createWaitingList({ store, intake, now, log }: WaitingListNeeds) {
  /** Requests that are being written down, each with its server. */
  const arriving = new Map<string, string>();
  /** Requests on the list whose first attempt still runs. */
  const underway = new Map<string, Underway>();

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
    else store.removeErased(post, writtenAt(post.body));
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

    /** How many attempts at this server go on without their sender, of the request's line, and how many more may. */
    overdue(request: ChatSetting): { late: number; room: number } {
      const late = new OwnerTree();
      for (const { domain, line, isOverdue } of underway.values())
        if (isOverdue && domain === request.domain) late.add([line], 1);
      const owner = [lineOf(request)];
      return { late: late.weightOf(owner), room: late.roomFor(owner, MAX_OVERDUE - late.weight) };
    },

    /** Whether the list is about to grow by something for this server. */
    isGrowing: (domain: string): boolean => [...arriving.values()].includes(domain),

    becomesOverdue(id: string): void {
      const attempt = underway.get(id);
      if (attempt) attempt.isOverdue = true;
    },

    /** Whether something of its line waits, here or on nodes, or is about to. */
    hasWaiting: (request: ChatSetting): boolean =>
      [...arriving.values()].includes(request.domain) || store.isLineWaiting(request.domain, lineOf(request)),

    /** Whether an earlier message of its chat hangs on its way: this one would pass it as soon as the way is free. */
    isHeldUp: (message: ChatSetting): boolean =>
      [...underway.values()].some(
        ({ domain, line, message: to }) =>
          to === message.body.to && domain === message.domain && line === lineOf(message),
      ),

    /**
     * Resolves with the item's id once the request is safely on disk, and fails when it may not or cannot be kept.
     * `settled` tells whether an attempt that still runs has made the request needless.
     */
    async add(waiting: Waiting, settled?: Promise<boolean>, isOverdue = true): Promise<string> {
      const kept = 'body' in waiting ? { ...waiting, body: withoutContent(waiting) } : waiting;
      const item: OutboxItem = { id: randomHex(8), ...kept, at: now(), attempts: 1 };
      const message = item.kind !== 'media' && item.path === SEND ? String(item.body.to) : null;
      if (item.kind !== 'media') {
        const user = causerOf(item);
        // Whoever has filled his part can still take back what waits. For what is no user's there is far less room.
        intake[isLasting(item.path) ? 'needful' : 'records'].take(
          user ? userPays(user) : peerPays(item.domain),
          item.body,
        );
        if (settled) underway.set(item.id, { domain: item.domain, line: lineOf(item), message, isOverdue });
      }
      const stored = store._together(() => {
        if (item.kind !== 'media') removeOvertaken(item);
        else if (store.hasOutboxCopy(item.domain, item.mediaId)) return;
        store.enqueueOutbox(item);
      });
      arriving.set(item.id, item.domain);
      if (settled) void settle(item.id, stored, settled);
      await stored.finally(() => arriving.delete(item.id));
      return item.id;
    },

    /** After another try, which made the item needless or did not. */
    tried({ id, domain }: Pick<OutboxItem, 'id' | 'domain'>, isDone: boolean): void {
      try {
        if (isDone) {
          store.removeOutbox(id);
          underway.delete(id);
        } else store.countOutboxTry(id);
      } catch (error) {
        // On a full disk it stays and goes out again, which its receiver notices; what is behind it has its turn.
        log(`[federation] ⚠ очередь исходящих → ${domain}: ${errorMessage(error)}`);
      }
    },

    copies: (): MediaItem[] => store.outboxCopies().filter(({ id }) => !underway.has(id)),

    /**
     * One server's requests in their order, without what comes meanwhile or is being sent anyway. But a message goes out
     * once more before the next one for its user: that must not pass it, and when both attempts arrive its id tells.
     * So do those that lie on nodes, until they are confirmed.
     */
    *walk(domain: string, end: number, line: string): Generator<Request, undefined> {
      let placed = store.nextPlacedMessage(domain, 0, line);
      for (; placed; placed = store.nextPlacedMessage(domain, placed.place, line)) yield placed;
      let hanging: QueuedPost[] = [];
      let item = store.nextOutbox(domain, 0, end, line);
      for (; item; item = store.nextOutbox(domain, item.place, end, line)) {
        const { id, path, body } = item;
        if (underway.has(id)) {
          if (path === SEND) hanging.push(item);
          continue;
        }
        const isBefore = (other: QueuedPost): boolean =>
          path === SEND && other.body.to === body.to && other.body.from === body.from;
        yield* hanging.filter((other) => isBefore(other) && store.hasOutbox(other.id));
        hanging = hanging.filter((other) => !isBefore(other));
        yield item;
      }
    },
  };
}

export type WaitingList = ReturnType<typeof createWaitingList>;
