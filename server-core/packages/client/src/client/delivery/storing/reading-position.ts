/** How far this device has read the account's feed, and how far its host has stored it. Only this file changes that. */
import { type Fields, fieldsOf, numberOr, type QueueKind } from '@tarvesk/wire';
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
}

export interface SavedPosition {
  cursor: number;
  ackSeq: number | null;
  qack: Record<string, number>;
  /** Whether the account has a past that this device never read. Its first connection then starts at the end of the feed. */
  freshLogin?: true;
}

export interface ReadingPosition {
  /** Notes that all messages up to this position have been taken. */
  advance(seq: number): void;
  /**
   * Notes that the host has stored a batch. What lies above the ceiling is not confirmed yet. Returns how to undo it,
   * should the write of the state fail.
   */
  confirm(stored: Positions, ceiling?: Positions): () => void;

  /** To be called when this device signs in. A device that has a position already keeps it. */
  signIn(account: 'new' | 'known'): void;
  /** Whether the first connection starts at the end of the feed. Otherwise it would read the account's whole past. */
  readonly isFreshLogin: boolean;
  /** Starts a fresh login at the end of the feed. That is saved once the host has stored what comes with it. */
  startAt(head: number): void;
  /** Whether the account had this message before this device signed in. */
  isOlderThanLogin(seq: number): boolean;

  /**
   * Compares this position with a reply, which says what this device has confirmed and where the feed ends. Device or
   * homeserver may have been restored from an older copy. `told`: the queue ids that the reply answers. True when the
   * feed has to be read again from the cursor.
   */
  compare(reply: Fields, told?: Positions['q']): boolean;
  /**
   * Whether this device was restored from a copy that is older than this position: its host has lost the messages that it had
   * sent itself.
   */
  isRestored(seq: number): boolean;

  saved(): SavedPosition;
  restore(saved: Partial<SavedPosition>): void;
  /** Takes over an older state of the same account. */
  adopt(older: Partial<SavedPosition>): void;
}

type Own = { -readonly [K in keyof PositionFields]: PositionFields[K] };

/**
 * The longest leap between two messages that is believed. Honest positions leap, since homeservers number the messages
 * of all users together. Behind a longer leap only the inbox can tell where the feed ends.
 */
export const LEAP = 1_000_000;

export function readingPosition(client: Client): PositionFields & { delivery: Pick<Delivery, 'position'> } {
  const c: Client & Own = client;
  /**
   * The positions that the host has stored, even behind a message that still waits. The confirmed position follows once
   * that message is through.
   */
  let stored: Positions = { seq: 0, q: {} };
  let startsAtHead = true;
  let headAtLogin = 0;
  let restoredUpTo = 0;

  /** Moves the position back to the end of the feed. Otherwise all new messages would count as read. */
  function setFeedBack(end: number): void {
    c.cursor = end;
    if (c.ackSeq !== null) c.ackSeq = Math.min(c.ackSeq, end);
    stored = { ...stored, seq: Math.min(stored.seq, end) };
  }

  function setQueueBack(kind: string, end: number): void {
    c.qack = { ...c.qack, [kind]: end };
    stored = { ...stored, q: { ...stored.q, [kind]: end } };
  }

  const position: ReadingPosition = {
    advance(seq) {
      c.cursor = Math.max(c.cursor, seq);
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

    signIn(account) {
      if (account === 'new') startsAtHead = false;
    },
    get isFreshLogin() {
      return c.cursor === 0 && startsAtHead;
    },
    startAt(head) {
      startsAtHead = false;
      headAtLogin = head;
      position.advance(head);
      // Until the host has stored what comes with the end of the feed, `null` makes a connection start at the cursor.
      if ((c.ackSeq ?? 0) < head) c.ackSeq = c.delivery.acknowledges() ? null : head;
    },
    isOlderThanLogin: (seq) => seq > 0 && seq <= headAtLogin,

    compare({ ack, head, q }, told = {}) {
      const confirmed = numberOr(ack, 0);
      if (c.delivery.acknowledges() && c.ackSeq !== null && confirmed > c.ackSeq) restoredUpTo = confirmed;
      for (const [kind, id] of Object.entries(told)) {
        const held = numberOr(fieldsOf(q)[kind], id);
        if (held < id) setQueueBack(kind, held);
      }
      // The feed's last messages may be deleted, so it ends at least where this device has confirmed.
      const end = Math.max(numberOr(head, c.cursor), confirmed);
      if (c.cursor <= end) return false;
      setFeedBack(confirmed || end);
      return confirmed > 0;
    },
    isRestored: (seq) => seq <= restoredUpTo,

    // The saved cursor is where reading goes on after a crash, so that messages which the host had not stored come again.
    saved() {
      const cursor = c.delivery.acknowledges() ? Math.min(c.cursor, c.ackSeq ?? 0) : c.cursor;
      // A login stays fresh until the host has stored its first messages. Otherwise the next start would read the
      // account's whole past.
      const isFresh = cursor === 0 && (startsAtHead || headAtLogin > 0);
      return { cursor, ackSeq: c.ackSeq, qack: c.qack, ...(isFresh && { freshLogin: true }) };
    },

    restore({ cursor = 0, ackSeq, qack, freshLogin = false }) {
      startsAtHead = freshLogin;
      c.ackSeq = numberOr(ackSeq, cursor);
      c.cursor = c.deviceId ? Math.min(cursor, c.ackSeq) : cursor;
      c.qack = fieldsOf(qack);
    },

    adopt({ cursor = 0, ackSeq, qack = {}, freshLogin }) {
      if (!freshLogin) startsAtHead = false;
      c.ackSeq = Math.max(c.ackSeq ?? 0, ackSeq ?? cursor);
      position.advance(cursor);
      if (c.deviceId) c.cursor = Math.min(c.cursor, c.ackSeq);
      c.qack = highest({ seq: 0, q: c.qack }, { seq: 0, q: qack }).q;
    },
  };

  return { cursor: 0, ackSeq: null, qack: {}, delivery: { position } };
}
