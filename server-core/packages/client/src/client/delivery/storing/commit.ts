/** Gathers what was processed, has the host store it in batches, and only then acknowledges to the homeserver. */
import { alarm, pause } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import type { Delivery, DeliveryMembers } from '../types.ts';
import { hostStorage } from './host-storage.ts';
import { emptyBatch, mergeBatches, type PendingBatch } from './positions.ts';

const RETRY_MS = 2000;
/** Nobody waits longer for the host's storage. */
const SAVING_MS = 5000;
/** The host gets as much at once as it takes within this time: it may work on all together, or on one after another. */
const PORTION_MS = 4000;
const PORTION_MIN = 25;
const PORTION_MAX = 200;
/** A state write serializes and encrypts everything, so a backlog is gathered for longer. */
const BACKLOG_DELAY_MS = 1200;

export interface Commits {
  /** What was processed since the last commit began. */
  readonly pending: Readonly<PendingBatch> | null;
  /** The one that runs now. */
  readonly running: Promise<boolean> | null;
  /** Returns once the host has saved the state as it is now, or has not for a while. */
  saved(): Promise<void>;
  /**
   * Lets nobody read far ahead of the host: returns once it has taken enough, or has not for a while. What it has not come to when
   * the app is closed comes once more, and would be the same each time.
   */
  taken(): Promise<void>;
  /** Takes what is processed now; begins a batch when there is none. */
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
  /** Events that the host answers later: how many it has got since it was waited for, and how many it may get. */
  let given = 0;
  let portion = PORTION_MIN;
  /** Between two commits. A timer, since a clock that is set back would make hours of it. */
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
      // Nothing was acknowledged; the same batch is tried again.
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
          // A commit that runs has read the state already.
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
        // What came ahead of others, or has waited for its key since, does not acknowledge them.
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
