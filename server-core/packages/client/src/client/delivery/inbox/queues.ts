/** The queue lists of an inbox reply, as events. */
import {
  type Fields,
  type InboxQueueKind,
  isFields,
  listOf,
  numberOr,
  QUEUE_KINDS,
  QUEUES,
  type QueueKind,
} from '@tarvesk/wire';
import { feedRows, isAboutSomebody } from '../../outside.ts';
import type { Client } from '../../types/client.ts';
import type { ReceivedEnvelope } from '../../types/envelope.ts';
import type { ClientEvent } from '../../types/events.ts';
import { EVENTS } from '../records.ts';

const inInbox = (kind: QueueKind): kind is InboxQueueKind => QUEUES[kind].list !== null;

/** The longest queue list of older homeservers. They leave out what is longer without saying so. */
const OLD_LIST_MAX = 1000;

export interface Queued {
  kind: QueueKind;
  qid: number;
  /** An edit is still sealed: it has an envelope instead of an event. A malformed record has neither. */
  event: ClientEvent | null;
  edit: ReceivedEnvelope | null;
}

interface QueueList {
  kind: QueueKind;
  items: Queued[];
  /** Whether the list holds the whole queue. */
  isWhole: boolean;
}

export const queueLists = (c: Client, reply: Fields): QueueList[] =>
  QUEUE_KINDS.filter(inInbox).map((kind) => {
    const toEvent = kind === 'edit' ? null : EVENTS[kind];
    const records = listOf(reply[QUEUES[kind].list]).filter(isFields);
    const items = records.map((rec) => ({
      kind,
      qid: numberOr(rec.qid, 0),
      event: toEvent && isAboutSomebody(rec) ? toEvent(rec, c) : null,
      edit: toEvent ? null : (feedRows([rec])[0]?.envelope ?? null),
    }));
    return { kind, items, isWhole: records.length < OLD_LIST_MAX && !listOf(reply.cutQueues).includes(kind) };
  });
