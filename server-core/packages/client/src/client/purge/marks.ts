/**
 * Remembers up to where each direct chat was erased, so that a backup or another device can't bring older messages
 * back. Messages are compared by their position in the feed, or by their time where a position is missing.
 */
import { CLIENT, isFields, listOf, nonEmpty, numberOr } from '@tarvesk/wire';
import { retentionMs } from '../../retention-keys.ts';
import { forgetWaiting } from '../delivery/waiting.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PurgeMark } from '../types/state.ts';

export interface PurgeMarkMembers {
  /** Whether the chat of this event was erased later than the event. */
  isPurgedEvent(event: ClientEvent): boolean;
  /**
   * Whether a message may stay in, or come back into, the host's storage: false when its chat was erased after it, or when
   * it is past the chat's auto-delete period. `ts`: when it was sent, ms.
   */
  isRestorable(threadId: string, ts: number | null, seq?: number, isRoom?: boolean): boolean;
  /** Asks the homeserver which chats were erased, and tells the host of those that are new here. False: no answer. */
  loadPurges(): Promise<boolean>;
}

export interface PurgeMarks {
  /** Chats that the user is erasing on this device. What he writes there meanwhile is sent once the erasure is done, and stays. */
  readonly erasing: Map<string, { readonly since: number; readonly done: Promise<unknown> }>;
  /** Notes that a chat was erased, and forgets messages from before that still wait here. */
  setMark(peer: string, seq: number, at: number): void;
}

/** Whether an erasure is new here, by its position in the feed. A time from the future was saved as an earlier one. */
const isNews = ({ seq: known, at: since }: PurgeMark, seq: number, at: number): boolean =>
  seq > 0 ? seq > known : at > since;

export const isBefore = (mark: PurgeMark, seq: number, time: number): boolean =>
  seq > 0 && mark.seq > 0 ? seq <= mark.seq : time <= mark.at;

const OWN_COPIES: ReadonlySet<unknown> = new Set(['sync-sent', 'draft', 'sync-read', 'sync-edit']);

/** The other side of the direct chat that an event belongs to. Copies from own devices name it in `peer`. */
const chatOf = (event: ClientEvent): string | null =>
  OWN_COPIES.has(event.kind) ? nonEmpty('peer' in event && event.peer) : nonEmpty(event.from);

export const purgeMarks = (c: Client): PurgeMarkMembers & { purge: PurgeMarks } => {
  const erasing: PurgeMarks['erasing'] = new Map();

  const markOf = (peer: string): PurgeMark => c.purged.get(peer) ?? { seq: 0, at: 0 };

  /** Moves a chat's mark forward, never back. A time from the future counts as now, or the next messages would be hidden. */
  function addMark(peer: string, seq: number, at: number): void {
    const known = markOf(peer);
    const now = erasing.get(peer)?.since ?? c.nowMs();
    if (isNews(known, seq, at))
      c.purged.set(peer, { seq: Math.max(known.seq, seq), at: Math.max(known.at, Math.min(at, now)) });
    // Only waiting messages from before the erasure are forgotten. A device that slept for months gets newer ones as
    // well.
    const mark = markOf(peer);
    forgetWaiting(c, (item) => item.peer === peer && isBefore(mark, item.seq, item.at));
  }

  return {
    isPurgedEvent(event) {
      if (!event || event.roomId || c.purged.size === 0) return false;
      const peer = chatOf(event);
      if (!peer || peer === c.userId) return false;
      const mark = markOf(peer);
      // An erasure that the homeserver did not confirm has no position. The homeserver still has the messages, so they
      // stay.
      if (event.seq) return event.seq <= mark.seq;
      const time = event.sts || event.at || 0;
      return time > 0 && time <= mark.at;
    },

    isRestorable(threadId, ts, seq = 0, isRoom = false) {
      if (!threadId || isRoom || threadId === c.userId) return true;
      const mark = c.purged.get(threadId);
      if (mark && isBefore(mark, seq, ts || 0)) return false;
      const period = Object.hasOwn(c.dmRetention, threadId) ? c.dmRetention[threadId]?.ttl : '';
      const keptMs = period ? retentionMs(period) : null;
      return !keptMs || !ts || c.nowMs() - ts < keptMs;
    },

    async loadPurges() {
      let entries: unknown[];
      try {
        entries = listOf((await c._get(`${CLIENT}purges`)).purges);
      } catch {
        return false;
      }
      for (const entry of entries.filter(isFields)) {
        const peer = nonEmpty(entry.peer);
        if (!peer) continue;
        const [seq, at] = [numberOr(entry.seq, 0), numberOr(entry.at, 0)];
        if (!isNews(markOf(peer), seq, at)) continue;
        addMark(peer, seq, at);
        // The homeserver's notice of the erasure may have expired before this device came back.
        const nothing = { msgIds: [], mediaIds: [] };
        const event = { kind: 'conv-purge', peer, at, seq, self: true, fromMark: true, ...nothing } as const;
        c.delivery.track({ p: c.delivery.emit(event) });
      }
      return true;
    },

    purge: {
      erasing,
      setMark(peer, seq, at) {
        addMark(peer, seq, at);
        // Nothing waits here until the state is saved: the host may call this while it is storing something itself.
        void c.delivery.commits.saved();
      },
    },
  };
};
