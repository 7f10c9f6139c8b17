/** What a device fetches when it catches up over HTTP: its messages, and the events that waited for it. */
import { type InboxList, type InboxQueueKind, QUEUE_KINDS, QUEUES, type QueueKind } from '@tarvesk/wire';
import {
  type EventStore,
  type HistoryEntry,
  type HistoryText,
  type MessageStore,
  PAGE_BYTES,
  type QueuedRecord,
  type Store,
} from '../store/index.ts';

/** Requests for room keys travel over the live connection only. */
const KINDS = QUEUE_KINDS.filter((kind): kind is InboxQueueKind => QUEUES[kind].list !== null);

/** Of one queue. Older clients show no text before the whole reply has come, and their line may be slow. */
const LIST_BYTES = PAGE_BYTES / 8;

type FeedRecord = Record<string, unknown> & { qid: number };

export interface InboxFeed extends Record<InboxList, FeedRecord[]> {
  messages: HistoryText[];
  /** Short messages that would wait behind large ones of other chats. They come once more in their turn. */
  ahead?: Pick<HistoryEntry, 'envelope' | 'seq' | 'at'>[];
  head: number;
  /** How far the device has confirmed its history; only for devices that confirm. */
  ack?: number;
  hasMore: boolean;
  /** The queues whose lists were cut off. */
  cutQueues?: QueueKind[];
}

interface InboxRequest {
  since?: number;
  device?: string | null;
  /** 0 gives all messages. */
  limit?: number;
  /** The device confirms what it has stored, so reading moves no cursor. */
  ack?: boolean;
  /** By the stored form of its token. */
  login?: string;
}

const sizeOf = (records: readonly QueuedRecord[]): number => JSON.stringify(records).length;
const toFeedRecord = ({ _qid, ...record }: QueuedRecord): FeedRecord => ({ ...record, qid: _qid });

type FeedStore = Pick<Store, 'safeSeq'> & MessageStore & EventStore;

/** `cutAt`: where a page of large messages ends, which others would have to wait for. */
function messagePage(store: MessageStore, userId: string, { since, device = null, limit }: InboxRequest) {
  const rows = Math.min(1000, Math.max(0, Math.floor(Number(limit)) || 0));
  const messages = store.historyTextSince(userId, since, device, rows, PAGE_BYTES);
  const last = messages.at(-1);
  const isFull = rows > 0 && messages.length >= rows;
  const hasMore = isFull || (!!last && store.hasHistorySince(userId, last.seq, device));
  return { messages, hasMore, cutAt: hasMore && !isFull && last ? last.seq : null };
}

/** Short messages for a device that waits for such a page. Any other comes as soon as they would. */
export const inboxAhead = (store: MessageStore, userId: string, request: InboxRequest): HistoryEntry[] =>
  messagePage(store, userId, request).cutAt === null
    ? []
    : store.historyAhead(userId, request.since ?? 0, request.device ?? null);

export function inboxFeed(store: FeedStore, userId: string, request: InboxRequest = {}): InboxFeed {
  const { ack = false } = request;
  const device = request.device || null;
  if (ack && device) store.setAckMode(userId, device);

  const { messages, hasMore, cutAt } = messagePage(store, userId, { ...request, device });
  const ahead = cutAt === null ? [] : store.historyAhead(userId, cutAt, device);
  const queues = store.drainQueues(
    userId,
    device,
    { advance: !ack, limit: 1000, maxBytes: LIST_BYTES, login: request.login },
    KINDS,
  );
  const cutQueues = new Set<QueueKind>(store.cutQueues(userId, queues, request.login));
  const lists = KINDS.map((kind) => {
    const records = queues[kind];
    // An invitation or edit of megabytes comes alone, after the texts.
    const mustWait = ack && messages.length > 0 && records.length === 1 && sizeOf(records) > LIST_BYTES;
    if (mustWait) cutQueues.add(kind);
    return [QUEUES[kind].list, mustWait ? [] : records.map(toFeedRecord)];
  });

  return {
    messages,
    ...(ahead.length > 0 && { ahead: ahead.map(({ envelope, seq, at }) => ({ envelope, seq, at })) }),
    head: Math.min(store.historyHead(userId), store.safeSeq),
    ...(ack && device ? { ack: store.getAck(userId, device) ?? 0 } : {}),
    hasMore,
    ...(cutQueues.size > 0 ? { cutQueues: [...cutQueues] } : {}),
    ...(Object.fromEntries(lists) as Record<InboxList, FeedRecord[]>),
  };
}
