/** Decides how far the homeserver may forget: never past an item that still waits or is not stored. */
import type { QueueKind } from '@tarvesk/wire';
import type { Undecrypted } from '../types.ts';

/** What was processed since the last commit. */
export interface PendingBatch {
  seq: number;
  q: Partial<Record<QueueKind, number>>;
  /** The host's results: each settles once the host has applied the event. */
  ps: Promise<unknown>[];
  /** Fails when the host takes no further event of the batch. */
  late: PromiseWithResolvers<never>;
  /** How many messages were opened that can't be opened again, since their keys are spent. */
  spent: number;
  /**
   * Functions to call once the host has stored the texts of the batch. Each returns how to undo it, should the write of
   * the state fail.
   */
  stored: (() => (() => unknown) | undefined)[];
  /** Functions to call once the state is saved as well. */
  saved: (() => unknown)[];
}

/** The highest feed position, and the highest id of each queue. */
export type Positions = Pick<PendingBatch, 'seq' | 'q'>;

const kindsOf = (q: Positions['q']): QueueKind[] => Object.keys(q) as QueueKind[];

export function highest(a: Positions, b: Positions): Positions {
  const q = { ...a.q };
  for (const kind of kindsOf(b.q)) q[kind] = Math.max(q[kind] ?? 0, b.q[kind] ?? 0);
  return { seq: Math.max(a.seq, b.seq), q };
}

/** What may be acknowledged while some items wait: everything before the first of them. */
export function ceilings(waiting: Iterable<Pick<Undecrypted, 'seq' | 'queue'>>): Positions {
  const ceiling: Positions = { seq: Number.POSITIVE_INFINITY, q: {} };
  for (const { seq, queue } of waiting) {
    if (seq > 0) ceiling.seq = Math.min(ceiling.seq, seq - 1);
    if (!queue) continue;
    const [kind, id] = queue;
    ceiling.q[kind] = Math.min(ceiling.q[kind] ?? Number.POSITIVE_INFINITY, id - 1);
  }
  return ceiling;
}

export function below(ceiling: Positions, { seq, q }: Positions): Positions {
  const capped = { ...q };
  for (const kind of kindsOf(q)) {
    capped[kind] = Math.min(q[kind] ?? 0, ceiling.q[kind] ?? Number.POSITIVE_INFINITY);
  }
  return { seq: Math.min(seq, ceiling.seq), q: capped };
}

export function emptyBatch(): PendingBatch {
  const late = Promise.withResolvers<never>();
  late.promise.catch(() => {});
  return { seq: 0, q: {}, ps: [], late, spent: 0, stored: [], saved: [] };
}

/**
 * Joins a batch that the host could not store to what has come since. The host has answered all events of the first, so
 * they are not waited for again.
 */
export const mergeBatches = (failed: PendingBatch, newer: PendingBatch): PendingBatch => ({
  ...newer,
  ...highest(failed, newer),
  stored: [...failed.stored, ...newer.stored],
  saved: [...failed.saved, ...newer.saved],
});
