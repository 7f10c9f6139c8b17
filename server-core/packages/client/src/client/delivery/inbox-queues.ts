/** The queue lists of an inbox reply, as events. */
import { isRecord, type Json, list, numberOr } from '../../util/read.ts';
import { feedRows } from '../feed-rows.ts';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent, QueueKind } from '../types/events.ts';
import { convPurgeEvent, deletionEvent, invitedEvent, receiptEvent } from './records.ts';

type Converter = (c: Pick<Client, '_dlvEvent' | '_legacyEvent' | '_loginEvent'>, rec: Json) => ClientEvent;

/** In the order in which they are taken. Requests for room keys come over the live link only. */
const LISTS: readonly (readonly [string, QueueKind, Converter | null])[] = [
  ['receipts', 'receipt', (_, rec) => receiptEvent(rec)],
  ['deletions', 'deletion', (_, rec) => deletionEvent(rec)],
  ['convPurges', 'convpurge', (_, rec) => convPurgeEvent(rec)],
  ['edits', 'edit', null],
  ['invites', 'invite', (_, { qid, ...room }) => invitedEvent(room)],
  ['dlv', 'dlv', (c, rec) => c._dlvEvent(rec)],
  ['legacy', 'legacy', (c, rec) => c._legacyEvent(rec)],
  ['login', 'login', (c, rec) => c._loginEvent(rec)],
];

/** The homeserver sends no longer list of one queue; where it cuts a shorter one off, it says so. */
const LIST_MAX = 1000;

export interface Queued {
  kind: QueueKind;
  qid: number;
  /** An edit is still sealed: it has an envelope instead of an event. */
  event: ClientEvent | null;
  edit: ReceivedEnvelope | null;
}

interface QueueList {
  kind: QueueKind;
  items: Queued[];
  /** False when the queue goes on behind the list. */
  isWhole: boolean;
}

export const queueLists = (c: Parameters<Converter>[0], reply: Json): QueueList[] =>
  LISTS.map(([name, kind, toEvent]) => {
    const records = list(reply[name]).filter(isRecord);
    const items = records.map((rec) => ({
      kind,
      qid: numberOr(rec.qid, 0),
      event: toEvent ? toEvent(c, rec) : null,
      edit: toEvent ? null : (feedRows([rec])[0]?.envelope ?? null),
    }));
    return { kind, items, isWhole: records.length < LIST_MAX && !list(reply.cutQueues).includes(kind) };
  });
