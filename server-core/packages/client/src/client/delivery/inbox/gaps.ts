/**
 * Remembers which items the live link has left to the inbox. To confirm an item is to confirm all before it, so the
 * device confirms nothing newer until the inbox has brought what is missing.
 */
import { QUEUE_KINDS, QUEUES, type QueueKind } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { Delivery } from '../types.ts';

/** A lane brings items in order: the feed of messages, or one of the queues beside it. */
type Lane = 'feed' | QueueKind;

interface LiveQueue {
  /**
   * How the queue's items come over this connection:
   * - live: all of them have come so far.
   * - cut: some are missing, and newer ones are not confirmed.
   * - whole: the inbox has brought the missing ones, and all others come live.
   */
  state: 'live' | 'cut' | 'whole';
  /** How many items have come live. */
  taken: number;
}

export interface GapFields {
  /** Whether messages after the cursor may be missing. Then only the inbox moves the cursor. */
  readonly _cursorFrozen: boolean;
}

export interface InboxGaps {
  /** Notes that the inbox has more of this lane than has come live. */
  open(lane: Lane): void;
  /** Leaves an item that has just come live to the inbox. A page that was asked for earlier may lack it. */
  leave(lane: Lane): void;
  isOpen(lane: Lane): boolean;
  /** Whether the inbox has to be read on. */
  readonly hasAny: boolean;
  /** Gives a mark for `close`, which has to be taken before a page of the inbox is asked for. */
  mark(): number;
  /** Notes that the inbox has brought all of the lane. Without effect when something was left to it since the mark. */
  close(lane: Lane, mark: number): void;
  /** Notes a live item of the queue. False when something before it is missing: its id must not be confirmed. */
  takeLive(kind: QueueKind): boolean;
  /** To be called with each new connection: frames of the old one may have been lost. */
  reconnect(): void;
}

/** The most items of one queue that homeservers push after a connect. Older ones don't say when there are more. */
const PUSH_MAX = 300;

export function inboxGaps(client: Client): GapFields & { delivery: Pick<Delivery, 'gaps'> } {
  const c: Client & { _cursorFrozen: boolean } = client;
  const queues = new Map<QueueKind, LiveQueue>();
  let left = 0;

  function queueOf(kind: QueueKind): LiveQueue {
    const queue = queues.get(kind) ?? { state: 'live', taken: 0 };
    queues.set(kind, queue);
    return queue;
  }

  const gaps: InboxGaps = {
    open(lane) {
      if (lane === 'feed') c._cursorFrozen = true;
      else queueOf(lane).state = 'cut';
    },
    leave(lane) {
      gaps.open(lane);
      left++;
    },
    isOpen: (lane) => (lane === 'feed' ? c._cursorFrozen : queueOf(lane).state === 'cut'),
    get hasAny() {
      return c._cursorFrozen || QUEUE_KINDS.some((kind) => QUEUES[kind].list && gaps.isOpen(kind));
    },
    mark: () => left,
    close(lane, mark) {
      if (mark !== left) return;
      if (lane !== 'feed') {
        queueOf(lane).state = 'whole';
        return;
      }
      c._cursorFrozen = false;
      if (c.delivery.isCaughtUp !== false) c.messages.flushConfirmations();
    },

    takeLive(kind) {
      const queue = queueOf(kind);
      if (queue.state === 'cut') return false;
      if (queue.state === 'live' && ++queue.taken === PUSH_MAX) queue.state = 'cut';
      return true;
    },
    reconnect() {
      queues.clear();
      left++;
    },
  };

  return { _cursorFrozen: false, delivery: { gaps } };
}
