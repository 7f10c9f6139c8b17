/** The requests that wait for other homeservers, and those among them whose first try still runs. */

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

/** How many tries at one homeserver may go on after their senders were told that the request waits. */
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
  /** The recipient, if the request is a message. */
  readonly message: string | null;
  /** True once the sender was told that the request waits. */
  isOverdue: boolean;
}

type Waiting = ChatSetting | Pick<MediaItem, 'kind' | 'domain' | 'mediaId'>;

export type Request = Pick<PostItem, 'id' | 'domain' | 'path' | 'body'>;

export function createWaitingList({ store, intake, now, log }: WaitingListNeeds) {
  /** The requests that are being written to the disk, each with its homeserver. */
  const arriving = new Map<string, string>();
  /** The requests on the list whose first try still runs. */
  const underway = new Map<string, Underway>();

  /**
   * Takes a request off the list once its first try has succeeded. After a crash before that the request is sent again,
   * and its receiver recognises the repeat.
   */
  async function settle(id: string, stored: Promise<void>, settled: Promise<boolean>): Promise<void> {
    try {
      await stored;
      if (await settled) store.removeOutbox(id);
    } catch {
      // The request stays on the list, and is tried again from there.
    } finally {
      underway.delete(id);
    }
  }

  /** Removes older requests from the list that a newer one replaces. Delivered later, they would undo the newer one. */
  function removeOvertaken(post: ChatSetting): void {
    if (LATEST_COUNTS.has(post.path)) store.removeOvertaken(post);
    else store.removeErased(post, writtenAt(post.body));
  }

  return {
    /** Called when a request has arrived. Removes older ones from the list that it replaces. */
    forgetOvertaken(post: ChatSetting): void {
      try {
        removeOvertaken(post);
      } catch {
        // The older requests stay on the list. Their receiver refuses them by their dates.
      }
    },

    /**
     * `late`: how many requests of this user are still being tried although the user was told that they wait. `room`:
     * how many more may be.
     */
    overdue(request: ChatSetting): { late: number; room: number } {
      const late = new OwnerTree();
      for (const { domain, line, isOverdue } of underway.values())
        if (isOverdue && domain === request.domain) late.add([line], 1);
      const owner = [lineOf(request)];
      return { late: late.weightOf(owner), room: late.roomFor(owner, MAX_OVERDUE - late.weight) };
    },

    /** Whether a request for this homeserver is being written down. */
    isGrowing: (domain: string): boolean => [...arriving.values()].includes(domain),

    becomesOverdue(id: string): void {
      const attempt = underway.get(id);
      if (attempt) attempt.isOverdue = true;
    },

    /**
     * Whether the request has to queue: an earlier one of the same user waits in the outbox or on nodes, or some
     * request to this homeserver is being written down.
     */
    hasWaiting: (request: ChatSetting): boolean =>
      [...arriving.values()].includes(request.domain) || store.isLineWaiting(request.domain, lineOf(request)),

    /** Whether an earlier message to this recipient is still in its first try. This message could arrive before it. */
    isHeldUp: (message: ChatSetting): boolean =>
      [...underway.values()].some(
        ({ domain, line, message: to }) =>
          to === message.body.to && domain === message.domain && line === lineOf(message),
      ),

    /**
     * Writes a request into the outbox. Resolves with its id once it is safely on disk, and fails when there is no room
     * for it. `settled` resolves with true if the first try, which still runs, has succeeded.
     */
    async add(waiting: Waiting, settled?: Promise<boolean>, isOverdue = true): Promise<string> {
      const kept = 'body' in waiting ? { ...waiting, body: withoutContent(waiting) } : waiting;
      const item: OutboxItem = { id: randomHex(8), ...kept, at: now(), attempts: 1 };
      const message = item.kind !== 'media' && item.path === SEND ? String(item.body.to) : null;
      if (item.kind !== 'media') {
        const user = causerOf(item);
        // Deletions and the like have a storage limit of their own, so that a user whose storage is full can still
        // delete. Requests that no user has caused get far less storage.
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

    /** Notes that a request was tried again. With `isDone` it is taken off the list. */
    tried({ id, domain }: Pick<OutboxItem, 'id' | 'domain'>, isDone: boolean): void {
      try {
        if (isDone) {
          store.removeOutbox(id);
          underway.delete(id);
        } else store.countOutboxTry(id);
      } catch (error) {
        // On a full disk the request stays on the list and is sent again, and its receiver recognises the repeat. The
        // next request still gets its turn.
        log(`[federation] ⚠ очередь исходящих → ${domain}: ${errorMessage(error)}`);
      }
    },

    copies: (): MediaItem[] => store.outboxCopies(),

    /**
     * Gives the requests of a line in the order of their tries: first messages that lie on nodes without a
     * confirmation, then the others. Requests whose first try still runs are left out. But a message among them is
     * tried once more before the next one for its recipient, which could otherwise arrive first.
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
