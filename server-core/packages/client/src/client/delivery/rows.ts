/** Takes one row of the feed, or one edit, all in a single turn: no commit can fall between its steps. */
import { BoundedMap } from '@tarvesk/basics';
import type { DecodeOptions } from '../inbound/types.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';
import type { FeedRow, ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { spendsKey } from './storing/spent-keys.ts';
import type { Delivery } from './types.ts';

/**
 * What came as an edit. A homeserver can send anything so, also the first text once more: only one that says itself
 * when it was changed takes the place of another, and only of an older one.
 */
export function asEdit(c: Client, event: ClientEvent): ClientEvent {
  const { msgId, from, editedAt } = event;
  const isMessage = event.kind === 'text' || event.kind === 'attachment';
  const isEdit = isMessage && msgId && from && editedAt && c.messages.stamps.noteEdit(msgId, editedAt, from);
  const ignored = !event.error && !isEdit && { _ignore: true };
  return Object.assign(event, { kind: 'edit', ...ignored }) as ClientEvent;
}

/** What `ingest` returns when an item waits in memory: its position must not be registered yet. */
export const PARKED: unique symbol = Symbol('parked');

/** More than the homeserver repeats at once. */
const EDITS_MAX = 5000;

const TIMED: ReadonlySet<unknown> = new Set(['text', 'attachment', 'gift']);

/** In a group that shares a key all get what is new by its journal. This one others need not have got. */
function isForOne(c: Client, { kind, roomId, at, gk }: ClientEvent): boolean {
  if (!TIMED.has(kind) || gk || !roomId || !c.isGkRoom(roomId)) return false;
  return (at ?? 0) > c.rooms.keys.since(roomId);
}

/**
 * A message from the future would stay below all newer ones: it counts as written when it was stored. So does one that
 * was edited before it was read, since edits of older clients don't tell when their message was written. Any other time is the
 * author's word: the homeserver could have stored the message years ago.
 */
export function judgeRow(c: Client, event: ClientEvent): void {
  if (isForOne(c, event)) event.gk = false;
  if (TIMED.has(event.kind) && !event.sts && event.at) event.sts = event.at;
  if (!event.sts || !event.at || event.sts <= event.at) return;
  if (event.sts > Math.max(c.nowMs(), Date.now()) + CLOCKS_MS) event.sts = event.at;
}

/** For a row that nothing opens: repeated by the homeserver, it would break the session that was made since. */
export const rowOf = (env: ReceivedEnvelope, seq: number) => ({
  msgId: `#${seq} ${env.msgId}`,
  from: env.from,
});

/** A row that has been taken before: only its position counts. */
export const repeated = (seq: number): ClientEvent => ({ kind: 'dup', seq, _ignore: true, _seq: seq });

export function decodeRow(
  c: Client,
  { envelope, seq, at }: FeedRow,
  options: DecodeOptions | null = null,
): ClientEvent {
  const restored = c.delivery.position.isRestored(seq);
  const item = Object.assign(c.inbound.decode(envelope, false, { ...options, restored, at }), { seq, at });
  judgeRow(c, item);
  return item;
}

export function feedItems(c: Client): Pick<Delivery, 'takeRow' | 'takeEdit'> {
  /** Queue ids of the latest edits: spent keys would not open a repeat of one. */
  const editsTaken = new BoundedMap<number, true>({ max: EDITS_MAX });

  return {
    takeRow(row, { history = false, inOrder = true, isOutlived = () => false } = {}) {
      const { envelope, seq } = row;
      if (inOrder) c.delivery.position.advance(seq);
      // What an epoch key seals is never given up: it waits for its key.
      const isGivenUp = !envelope.ek && c.envelopes.isSeen(rowOf(envelope, seq));
      if (isGivenUp || c.envelopes.isSeen(envelope)) {
        if (inOrder) c.delivery.track({ seq });
        return repeated(seq);
      }
      const item = decodeRow(c, row, { history });
      if (isOutlived(item)) item._ignore = true;
      if (!item.error) c.envelopes.markSeen(envelope);
      if (!item.error && spendsKey(envelope)) c.delivery.commits.batch().spent++;
      const p = c.delivery.ingest(item, { env: envelope, isEdit: false, seq, srvAt: row.at });
      c.messages.confirm(item);
      if (p !== PARKED) c.delivery.track(inOrder ? { seq, p } : { p });
      return item;
    },

    takeEdit(envelope, qid) {
      // The inbox has the copies of all own devices, and what a session seals only the one that it is for can open.
      const isOfOther = !envelope.ek && (envelope.toDevice || c.deviceId) !== c.deviceId;
      // It comes again because its acknowledgement was lost.
      if (isOfOther || editsTaken.has(qid)) {
        c.delivery.track({ qkind: 'edit', qid });
        return;
      }
      if (qid > 0) editsTaken.set(qid, true);
      const arrival = { env: envelope, isEdit: true, seq: 0, srvAt: null, queue: ['edit', qid] } as const;
      const p = c.delivery.ingest(asEdit(c, c.inbound.decode(envelope)), arrival);
      if (p !== PARKED) c.delivery.track({ qkind: 'edit', qid, p });
    },
  };
}
