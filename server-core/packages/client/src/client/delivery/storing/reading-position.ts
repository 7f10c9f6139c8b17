/** How far this device has read the account's feed, and how far its host has stored it. Nobody else moves these. */
import { type Fields, fieldsOf, numberOr, QUEUE_KINDS, QUEUES, type QueueKind } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { Delivery } from '../types.ts';
import { below, ceilings, highest, type Positions } from './positions.ts';

export interface PositionFields {
  /** Highest feed position read. */
  readonly cursor: number;
  /** Highest feed position whose messages the host has stored; null until there is one. */
  readonly ackSeq: number | null;
  /** Highest stored id of each queue. */
  readonly qack: Readonly<Partial<Record<QueueKind, number>>>;
  /** Rows after the cursor may be missing: only the inbox moves it. */
  readonly _cursorFrozen: boolean;
}

export interface SavedPosition {
  cursor: number;
  ackSeq: number | null;
  qack: Record<string, number>;
  /** The account has a past that this device never read: its first connection starts at the head. */
  freshLogin?: true;
}

export interface ReadingPosition {
  /** Everything up to here has been taken. */
  advance(seq: number): void;
  /** The feed ends below this device's position, as on a restored homeserver: all that comes now would count as read. */
  fallTo(seq: number): void;
  /** The homeserver holds that less of the queues is `confirmed` than it was told: it never had what was told. */
  fallQueues(told: Positions['q'], confirmed: Fields): void;
  /** Live rows may overtake what the inbox still has. */
  openGap(): void;
  /**
   * A live row, or the rest of a queue, was left to the inbox: a reading that began before this does not close the gap. Only
   * a row holds up the later ones.
   */
  leaveToInbox(queue?: QueueKind): void;
  /** Frames of the old connection may have been lost. */
  reconnect(): void;
  /** For `closeGap`: taken when the reading of the inbox begins. */
  mark(): number;
  /** Without effect when the inbox may lack something that came since the mark. */
  closeGap(mark: number): void;
  /** This device signed in to an account with a past, or to a new one. Without effect once it has a position. */
  signIn(account: 'new' | 'known'): void;
  /** The first connection starts at the head of the feed. */
  readonly isFreshLogin: boolean;
  /** A live item of a queue has come. False: behind a cut, its id would acknowledge what never came. */
  takeQueued(kind: QueueKind): boolean;
  /** The homeserver has cut the items of this queue off: newer ids count again after `closeQueue`. */
  cutQueue(kind: QueueKind): void;
  isQueueCut(kind: QueueKind): boolean;
  /** The inbox has to go on. */
  readonly isBehind: boolean;
  /** The inbox has brought the whole queue since the mark. */
  closeQueue(kind: QueueKind, mark: number): void;
  /** The account had it before this device signed in. */
  isOlderThanLogin(seq: number): boolean;
  /** The homeserver says how far this device once confirmed the feed: further than its state, if that is a restored backup. */
  noteConfirmed(seq: number): void;
  /** Its host has lost what it sent itself up to there, too. */
  isRestored(seq: number): boolean;
  /** A fresh login goes on from the head of the feed. The head is saved once the host has stored what comes with it. */
  startAt(head: number): void;
  /** The host has stored this, but for what lies above the ceiling. Returns the way back, should its write fail. */
  confirm(stored: Positions, ceiling?: Positions): () => void;

  saved(): SavedPosition;
  restore(saved: Partial<SavedPosition>): void;
  /** Takes over an older state of the same account. */
  adopt(older: Partial<SavedPosition>): void;
}

type Own = { -readonly [K in keyof PositionFields]: PositionFields[K] };

/**
 * Homeservers number the messages of all users together, so honest positions leap, too: behind a longer one than this only the
 * inbox can tell where the feed ends.
 */
export const LEAP = 1_000_000;

/** The homeserver sends no more of one queue at once, and an older one does not say when there is more. */
const PUSH_MAX = 300;

export function readingPosition(client: Client): PositionFields & { delivery: Pick<Delivery, 'position'> } {
  const c: Client & Own = client;
  /** What the host has stored, also above an item that still waits: positions catch up once it is through. */
  let stored: Positions = { seq: 0, q: {} };
  let missed = 0;
  let headAtLogin = 0;
  let restoredUpTo = 0;
  /** Live items of each queue on this connection; infinite once the inbox has brought the whole queue. */
  const liveItems = new Map<QueueKind, number>();
  /** Null: nobody has said yet, which counts as a fresh login. */
  let start: 'head' | 'position' | null = null;

  const position: ReadingPosition = {
    advance(seq) {
      c.cursor = Math.max(c.cursor, seq);
    },

    fallTo(seq) {
      c.cursor = Math.min(c.cursor, seq);
      if (c.ackSeq !== null) c.ackSeq = Math.min(c.ackSeq, seq);
      stored = { ...stored, seq: Math.min(stored.seq, seq) };
    },

    fallQueues(told, confirmed) {
      for (const kind of QUEUE_KINDS) {
        const held = numberOr(confirmed[kind], Number.POSITIVE_INFINITY);
        if (held >= (told[kind] ?? 0)) continue;
        c.qack = { ...c.qack, [kind]: held };
        stored = { ...stored, q: { ...stored.q, [kind]: held } };
      }
    },

    openGap() {
      c._cursorFrozen = true;
    },
    leaveToInbox(queue) {
      if (queue) position.cutQueue(queue);
      else c._cursorFrozen = true;
      missed++;
    },
    reconnect() {
      missed++;
      liveItems.clear();
    },

    takeQueued(kind) {
      const count = (liveItems.get(kind) ?? 0) + 1;
      liveItems.set(kind, count);
      return count <= PUSH_MAX || !Number.isFinite(count);
    },
    cutQueue(kind) {
      liveItems.set(kind, PUSH_MAX);
    },
    isQueueCut(kind) {
      const count = liveItems.get(kind) ?? 0;
      return count >= PUSH_MAX && Number.isFinite(count);
    },
    get isBehind() {
      return c._cursorFrozen || QUEUE_KINDS.some((kind) => QUEUES[kind].list && position.isQueueCut(kind));
    },
    closeQueue(kind, mark) {
      if (mark === missed) liveItems.set(kind, Number.POSITIVE_INFINITY);
    },

    mark: () => missed,
    closeGap(mark) {
      if (mark !== missed) return;
      c._cursorFrozen = false;
      if (c.delivery.isCaughtUp !== false) c.messages.flushConfirmations();
    },

    signIn(account) {
      start ??= account === 'new' ? 'position' : 'head';
    },
    get isFreshLogin() {
      return c.cursor === 0 && start !== 'position';
    },
    noteConfirmed(seq) {
      if (c.delivery.acknowledges() && c.ackSeq !== null && seq > c.ackSeq) restoredUpTo = seq;
    },
    isRestored: (seq) => seq <= restoredUpTo,
    isOlderThanLogin: (seq) => seq > 0 && seq <= headAtLogin,
    startAt(head) {
      start = 'position';
      headAtLogin = head;
      position.advance(head);
      // Until then the connection starts at the cursor.
      if ((c.ackSeq ?? 0) < head) c.ackSeq = c.delivery.acknowledges() ? null : head;
    },

    confirm(batch, ceiling = ceilings([])) {
      const { ackSeq, qack } = c;
      const before = stored;
      stored = highest(stored, batch);
      const { seq, q } = below(ceiling, stored);
      if (seq > (ackSeq ?? 0)) c.ackSeq = seq;
      c.qack = highest({ seq: 0, q: qack }, { seq: 0, q }).q;
      return () => {
        stored = before;
        Object.assign(c, { ackSeq, qack });
      };
    },

    // While the host's storage decides what is acknowledged, rows above `ackSeq` must be read again after a crash.
    saved() {
      const cursor = c.delivery.acknowledges() ? Math.min(c.cursor, c.ackSeq ?? 0) : c.cursor;
      // Until its head is stored, too: else the next start would read the whole past of the account.
      const isFresh = cursor === 0 && (start === 'head' || headAtLogin > 0);
      return { cursor, ackSeq: c.ackSeq, qack: c.qack, ...(isFresh && { freshLogin: true }) };
    },

    restore({ cursor = 0, ackSeq, qack, freshLogin }) {
      start = freshLogin ? 'head' : 'position';
      c.ackSeq = numberOr(ackSeq, cursor);
      c.cursor = c.deviceId ? Math.min(cursor, c.ackSeq) : cursor;
      c.qack = fieldsOf(qack);
    },

    adopt({ cursor = 0, ackSeq, qack = {}, freshLogin }) {
      if (!freshLogin) start = 'position';
      c.ackSeq = Math.max(c.ackSeq ?? 0, ackSeq ?? cursor);
      position.advance(cursor);
      if (c.deviceId) c.cursor = Math.min(c.cursor, c.ackSeq);
      c.qack = highest({ seq: 0, q: c.qack }, { seq: 0, q: qack }).q;
    },
  };

  return { cursor: 0, ackSeq: null, qack: {}, _cursorFrozen: false, delivery: { position } };
}
