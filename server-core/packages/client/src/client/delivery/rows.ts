/** Takes one row of the feed, or one edit, all in a single turn: no commit can fall between its steps. */
import type { QueueKind } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { FeedRow, ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { PARKED } from './parked.ts';
import { spendsKey } from './spent-keys.ts';
import type { DeliveryMembers } from './types.ts';

type Needs = Pick<
  Client,
  | '_decodeEnvelope'
  | '_givenUp'
  | '_ingest'
  | '_isSeen'
  | '_markSeen'
  | '_maybeAck'
  | '_track'
  | 'commits'
  | 'position'
>;

/** An edit as an event; one that could not be opened keeps its envelope for another try. */
export function decodeEdit(
  c: Pick<Client, '_decodeEnvelope'>,
  envelope: ReceivedEnvelope,
  qid: number,
): ClientEvent {
  const event = c._decodeEnvelope(envelope);
  const _q: [QueueKind, number] = ['edit', qid];
  const kept = event.error ? { _env: envelope } : {};
  // Whatever the message was, its new form replaces the old one.
  return Object.assign(event, { kind: 'edit', _q, ...kept }) as ClientEvent;
}

/** How far the clocks of two homeservers may honestly differ. */
const CLOCKS_MS = 60_000;

const TIMED: ReadonlySet<unknown> = new Set(['text', 'attachment', 'gift']);

/**
 * A message from the future would stay below all newer ones: it counts as written when it was stored. So does one that
 * was edited before it was read, since edits don't tell when their message was written.
 */
export function correctTime(event: ClientEvent): void {
  if (TIMED.has(event.kind) && !event.sts && event.at) event.sts = event.at;
  if (event.sts && event.at && event.sts > event.at + CLOCKS_MS) event.sts = event.at;
}

/** A row that has been taken before: only its position counts. */
export const repeated = (seq: number): ClientEvent => ({ kind: 'dup', seq, _ignore: true, _seq: seq });

export function decodeRow(
  c: Pick<Client, '_decodeEnvelope'>,
  { envelope, seq, at }: FeedRow,
  history = false,
): ClientEvent {
  const item = Object.assign(c._decodeEnvelope(envelope, false, history ? { history } : null), { seq, at });
  if (item.error) item._env = envelope;
  correctTime(item);
  return item;
}

export function feedItems(c: Needs): Pick<DeliveryMembers, '_takeRow' | '_takeEdit'> {
  /** Highest queue id among the edits taken so far: spent keys would not open a repeat of one. */
  let editTaken = 0;

  return {
    _takeRow(row, { history = false, inOrder = true } = {}) {
      const { envelope, seq } = row;
      if (inOrder) c.position.advance(seq);
      if (c._isSeen(envelope) || c._givenUp.has(seq)) {
        if (inOrder) c._track({ seq });
        return repeated(seq);
      }
      const item = decodeRow(c, row, history);
      if (!item.error) c._markSeen(envelope);
      if (!item.error && spendsKey(envelope)) c.commits.batch().spent++;
      const p = c._ingest(item);
      c._maybeAck(item);
      if (p !== PARKED) c._track(inOrder ? { seq, p } : { p });
      return item;
    },

    _takeEdit(envelope, qid) {
      if (qid > 0 && qid <= editTaken) {
        // It comes again because its acknowledgement was lost.
        c._track({ qkind: 'edit', qid });
        return;
      }
      editTaken = Math.max(editTaken, qid);
      const p = c._ingest(decodeEdit(c, envelope, qid));
      if (p !== PARKED) c._track({ qkind: 'edit', qid, p });
    },
  };
}
