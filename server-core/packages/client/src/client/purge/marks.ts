/** The mark that an erased chat leaves: everything up to it stays away, whatever brings it back. */
import { CLIENT, isFields, listOf, nonEmpty, numberOr } from '@tarvesk/wire';
import { retentionMs } from '../../retention-keys.ts';
import { forgetWaiting } from '../delivery/waiting.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PurgeMark } from '../types/state.ts';

export interface PurgeMarkMembers {
  /** Whether the event belongs to a chat that was erased after it. */
  isPurgedEvent(event: ClientEvent): boolean;
  /**
   * Whether a message may stay in, or come back into, the host's storage: false when its chat was erased after it, or when
   * it is past the chat's auto-delete period. `ts`: when it was sent, ms.
   */
  isRestorable(threadId: string, ts: number | null, seq?: number, isRoom?: boolean): boolean;
  /** Takes over the homeserver's marks and tells the host of those that are new here. False: no answer. */
  loadPurges(): Promise<boolean>;
}

export interface PurgeMarks {
  /** Chats that the user is erasing here. What he writes there meanwhile is no part of them, and waits until it is done. */
  readonly erasing: Map<string, { readonly since: number; readonly done: Promise<unknown> }>;
  /** What waits from before it is forgotten. */
  setMark(peer: string, seq: number, at: number): void;
}

/** Whether it tells of nothing new. */
const isKnown = ({ seq: known, at: since }: PurgeMark, seq: number, at: number): boolean =>
  seq > 0 ? seq <= known : at <= since;

/**
 * Marks only grow. A time from the future counts as now: where this clock is behind, the same erasing must not count as later when
 * it is told again, or it would take what was written since.
 */
const merged = (mark: PurgeMark | undefined, seq: number, at: number, now: number): PurgeMark =>
  mark && isKnown(mark, seq, at)
    ? mark
    : { seq: Math.max(mark?.seq ?? 0, seq), at: Math.max(mark?.at ?? 0, Math.min(at, now)) };

/** Times are of different clocks: they count only where a position is missing. */
export const isBefore = (mark: PurgeMark, seq: number, time: number): boolean =>
  seq > 0 && mark.seq > 0 ? seq <= mark.seq : time <= mark.at;

const OWN_COPIES: ReadonlySet<unknown> = new Set(['sync-sent', 'draft', 'sync-read', 'sync-edit']);

/** The other side of the direct chat: own copies name it themselves. */
const chatOf = (event: ClientEvent): string | null =>
  OWN_COPIES.has(event.kind) ? nonEmpty('peer' in event && event.peer) : nonEmpty(event.from);

export const purgeMarks = (c: Client): PurgeMarkMembers & { purge: PurgeMarks } => {
  const erasing: PurgeMarks['erasing'] = new Map();

  /** Set while the homeserver's clock was ahead, its time would hide what is written from now on: the position holds, if there is one. */
  function credibleMark(peer: string): PurgeMark | undefined {
    const mark = c.purged.get(peer);
    const now = c.nowMs();
    if (mark && mark.at > now + CLOCKS_MS) c.purged.set(peer, { ...mark, at: mark.seq > 0 ? 0 : now });
    return c.purged.get(peer);
  }

  /** For a message at this position that was stored then: after the chat was erased, if the feed had no such position yet. */
  function markFor(peer: string, seq: number, storedAt: number): PurgeMark | undefined {
    const mark = credibleMark(peer);
    const isWrong = mark?.at && seq > 0 && seq <= mark.seq && storedAt > mark.at && storedAt <= c.nowMs();
    // It would hide all that follows.
    if (isWrong) c.purged.set(peer, { ...mark, seq: seq - 1 });
    return c.purged.get(peer);
  }

  function addMark(peer: string, seq: number, at: number): void {
    const since = erasing.get(peer)?.since ?? c.nowMs();
    const mark = merged(c.purged.get(peer), seq, at, since);
    c.purged.set(peer, mark);
    // A device that slept for months finds newer messages in the same catch-up.
    forgetWaiting(c, (item) => item.peer === peer && isBefore(mark, item.seq, item.at));
  }

  return {
    isPurgedEvent(event) {
      if (!event || event.roomId || c.purged.size === 0) return false;
      const peer = chatOf(event);
      const [seq, storedAt] = [event.seq ?? 0, event.at ?? 0];
      const mark = peer && peer !== c.userId && markFor(peer, seq, storedAt);
      if (!mark) return false;
      // A mark without a position is from a deletion that the homeserver did not confirm: it still has the rows.
      if (seq > 0) return seq <= mark.seq;
      const time = event.sts || storedAt;
      return time > 0 && time <= mark.at;
    },

    isRestorable(threadId, ts, seq = 0, isRoom = false) {
      if (!threadId || isRoom || threadId === c.userId) return true;
      // The host doesn't know when it was stored: a minute before this time at the earliest.
      const mark = markFor(threadId, seq, (ts || 0) - CLOCKS_MS);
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
        const known = c.purged.get(peer);
        if (known && isKnown(known, seq, at)) continue;
        addMark(peer, seq, at);
        // The homeserver's notice of it may have expired before this device came back.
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
        // Not waited for: the host's own storing may be what called this.
        void c.delivery.commits.saved();
      },
    },
  };
};
