/** Takes a row of the feed, or an edit, in a single turn, so that no commit falls between its steps. */
import { BoundedMap } from '@tarvesk/basics';
import type { DecodeOptions } from '../inbound/types.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';
import type { FeedRow, ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { spendsKey } from './storing/spent-keys.ts';
import type { Delivery } from './types.ts';

/**
 * Turns a decoded message into an edit. It counts only if it is dated, and newer than the last one: a homeserver could
 * otherwise bring back the first text as an edit.
 */
export function asEdit(c: Client, event: ClientEvent): ClientEvent {
  const { msgId, from, editedAt } = event;
  const isMessage = event.kind === 'text' || event.kind === 'attachment';
  const isEdit = isMessage && msgId && from && editedAt && c.messages.stamps.noteEdit(msgId, editedAt, from);
  const ignored = !event.error && !isEdit && { _ignore: true };
  return Object.assign(event, { kind: 'edit', ...ignored }) as ClientEvent;
}

/** What `ingest` returns when an item waits in memory. Its position must not be registered yet. */
export const PARKED: unique symbol = Symbol('parked');

/** How many edits are remembered: more than the homeserver repeats at once. */
const EDITS_MAX = 5000;

const TIMED: ReadonlySet<unknown> = new Set(['text', 'attachment', 'gift']);

/**
 * Corrects the date of a message. One from the future would stay below all newer messages, so it counts as written when
 * it was stored. So does one without a date, such as an edit by an older client. Any other date is the author's word,
 * since the homeserver could have stored the message years later.
 */
export function judgeRow(c: Client, event: ClientEvent): void {
  if (TIMED.has(event.kind) && !event.sts && event.at) event.sts = event.at;
  if (!event.sts || !event.at || event.sts <= event.at) return;
  if (event.sts > Math.max(c.nowMs(), Date.now()) + CLOCKS_MS) event.sts = event.at;
}

/**
 * The name under which a row is marked as seen that never opened. The homeserver may repeat it, and opening it again
 * would break the session that was made since.
 */
export const rowOf = (env: ReceivedEnvelope, seq: number) => ({
  msgId: `#${seq} ${env.msgId}`,
  from: env.from,
});

/** What a row becomes that was taken before: only its position counts. */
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
  /** Queue ids of the latest edits. A repeated one would not open any more, since its key is spent. */
  const editsTaken = new BoundedMap<number, true>({ max: EDITS_MAX });

  return {
    takeRow(row, { history = false, inOrder = true, isOutlived = () => false } = {}) {
      const { envelope, seq } = row;
      if (inOrder) c.delivery.position.advance(seq);
      // A message under an epoch key is never given up: it waits for the key.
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
      // The inbox lists the edits for all of the user's devices, and a session opens only those for this one.
      const isOfOther = !envelope.ek && (envelope.toDevice || c.deviceId) !== c.deviceId;
      // An edit that was taken before comes again when its acknowledgement was lost.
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
