/** Reads everything that a store holds, for tests that look at the result. */

import type { Fields, QueueKind } from '@tarvesk/wire';
import type { OutboxItem, ScheduledSend, Store } from '../../src/store/index.ts';
import { type HistoryEntry, toEntry } from '../../src/store/messages/copies.ts';
import { toScheduled } from '../../src/store/messages/scheduled.ts';

export const historyOf = (store: Store, userId: string, after = 0): HistoryEntry[] =>
  store
    ._p(`SELECT ${toEntry.names.text} FROM history WHERE userId = ? AND seq > ? ORDER BY seq`)
    .all(userId, after)
    .map(toEntry);

export function outboxOf(store: Store): OutboxItem[] {
  const end = store.outboxEnd();
  const items = store.outboxCopies() as (OutboxItem & { place: number })[];
  for (const domain of new Set(store.waitingUsers().map(({ domain }) => domain))) {
    let next = store.nextOutbox(domain, 0, end);
    for (; next; next = store.nextOutbox(domain, next.place, end)) items.push(next);
  }
  return items.sort((a, b) => a.place - b.place).map(({ place: _, ...item }) => item);
}

export function scheduledOf(store: Store, id: string): ScheduledSend | undefined {
  const row = store._get`SELECT * FROM scheduled WHERE id = ${id}`;
  return row && toScheduled(row);
}

/** The events of one kind that the device has yet to get. */
export const drainOne = (
  store: Store,
  kind: QueueKind,
  userId: string,
  deviceId?: string | null,
  options?: Parameters<Store['drainQueues']>[2],
) => store.drainQueues(userId, deviceId, options, [kind])[kind];

/** All events of one kind, whether devices have got them or not. */
export const queuedFor = (store: Store, kind: QueueKind, userId: string): Fields[] =>
  store
    ._p('SELECT rec FROM queues WHERE kind = ? AND userId = ? ORDER BY id')
    .all(kind, userId)
    .map(({ rec }) => JSON.parse(String(rec)));

/** The history numbers of a short chat. */
export function positionsIn(store: Store, userId: string, peer: string): readonly number[] {
  const steps = store.thinConversation(userId, peer, Number.MAX_SAFE_INTEGER);
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}
