/** Gathers what was processed, has the host store it in batches, and only then acknowledges to the homeserver. */
import { alarm, pause } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import type { Delivery, DeliveryMembers } from '../types.ts';
import { hostStorage } from './host-storage.ts';
import { emptyBatch, mergeBatches, type PendingBatch } from './positions.ts';

const RETRY_MS = 2000;
/** How long a caller waits for the host's storage at most. */
const SAVING_MS = 5000;
/**
 * How long the host may need for one portion of events, by which the size of the next is chosen. Some hosts work on all
 * events together, others on one after another.
 */
const PORTION_MS = 4000;
const PORTION_MIN = 25;
const PORTION_MAX = 200;
/** How long a backlog is gathered between two commits. Each one serializes and encrypts the whole state. */
const BACKLOG_DELAY_MS = 1200;

export interface Commits {
  /** What was processed since the last commit began. */
  readonly pending: Readonly<PendingBatch> | null;
  readonly running: Promise<boolean> | null;
  /** Waits until the host has saved the present state, but only for some seconds. */
  saved(): Promise<void>;
  /**
   * Waits until the host has taken enough events, but only for some seconds. If the inbox were read far ahead of a slow
   * host, an app that is closed soon would start at the same place each time.
   */
  taken(): Promise<void>;
  /** The batch to which items are added now. */
  batch(): PendingBatch;
}

const isPromise = (value: unknown): value is PromiseLike<unknown> =>
  typeof value === 'object' && value !== null && 'then' in value && typeof value.then === 'function';
const settled = (result: PromiseLike<unknown>): Promise<unknown> =>
  Promise.resolve(result).catch(() => undefined);

export function committing(c: Client) {
  const store = hostStorage(c);
  let pending: PendingBatch | null = null;
  const timer = alarm();
  let running: Promise<boolean> | null = null;
  /** How many events the host got since it was last waited for, and how many it may get before the next time. */
  let given = 0;
  let portion = PORTION_MIN;
  /**
   * The pause between two commits. A timer measures it, since the clock may be set back, and the pause would last for hours.
   */
  const rest = alarm();
  let askedMeanwhile = false;

  function batch(): PendingBatch {
    pending ??= emptyBatch();
    return pending;
  }

  function commitSoon(ms?: number): void {
    const delay = c.delivery.isCaughtUp ? c.commitDelayMs : Math.max(c.commitDelayMs, BACKLOG_DELAY_MS);
    timer.set(ms ?? delay, () => c.commit());
  }

  async function run(taken: PendingBatch): Promise<boolean> {
    try {
      await store(taken);
      c.delivery.sendAck();
      return true;
    } catch {
      // Nothing was acknowledged, so the same items are stored with the next batch.
      pending = mergeBatches(taken, batch());
      commitSoon(RETRY_MS);
      return false;
    } finally {
      running = null;
      rest.set(c.commitMinIntervalMs, () => askedMeanwhile && c.commit());
    }
  }

  return {
    async commit({ force = false } = {}) {
      if (running || (rest.isSet && !force)) {
        askedMeanwhile = true;
        return false;
      }
      timer.stop();
      rest.stop();
      askedMeanwhile = false;
      if (!pending) return true;
      const taken = pending;
      pending = null;
      running = run(taken);
      return running;
    },

    delivery: {
      commits: {
        get pending() {
          return pending;
        },
        get running() {
          return running;
        },
        batch,
        async saved() {
          const { promise, resolve } = Promise.withResolvers<void>();
          batch().saved.push(resolve);
          // A running commit has already read the state, so only the next one saves what is new.
          const next = running ?? Promise.resolve(true);
          void next.then(() => c.commit({ force: true }));
          await Promise.race([promise, pause(SAVING_MS)]);
        },
        async taken() {
          if (given < portion) return;
          given = 0;
          const start = performance.now();
          await Promise.race([pending?.ps.at(-1), pause(SAVING_MS)]);
          portion = performance.now() - start < PORTION_MS ? Math.min(2 * portion, PORTION_MAX) : PORTION_MIN;
        },
      },

      track({ seq = 0, qkind, qid = 0, p, stored }) {
        const current = batch();
        // Only what lies before the cursor is confirmed: an item may come ahead of others, or after it has waited for
        // its key.
        current.seq = Math.max(current.seq, Math.min(seq, c.cursor));
        if (qkind && qid > (current.q[qkind] ?? 0)) current.q[qkind] = qid;
        if (isPromise(p)) {
          current.ps.push(settled(p));
          given++;
        }
        if (stored) current.stored.push(stored);
        commitSoon();
      },
    },
  } satisfies Partial<DeliveryMembers> & { delivery: Partial<Delivery> };
}
