/** Gathers what was processed, has the host store it in batches, and only then acknowledges to the homeserver. */
import { alarm, pause } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import type { Delivery, DeliveryMembers } from '../types.ts';
import { hostStorage } from './host-storage.ts';
import { emptyBatch, mergeBatches, type PendingBatch } from './positions.ts';

const RETRY_MS = 2000;
/** Nobody waits longer for the host's storage. */
const SAVING_MS = 5000;
/**
 * The host gets as many events at once as it takes within this time. Some hosts work on all together, others on one after
 * another.
 */
const PORTION_MS = 4000;
const PORTION_MIN = 25;
const PORTION_MAX = 200;
/** Each write of the state serializes and encrypts all of it, so a backlog is gathered for longer. */
const BACKLOG_DELAY_MS = 1200;

export interface Commits {
  /** What was processed since the last commit began. */
  readonly pending: Readonly<PendingBatch> | null;
  /** The commit that runs now. */
  readonly running: Promise<boolean> | null;
  /** Returns once the host has saved the state as it is now, or has not for a while. */
  saved(): Promise<void>;
  /**
   * Returns once the host has taken enough events, or has not for a while. Were the inbox read far ahead of a slow host, an app
   * that is closed soon would start at the same place each time.
   */
  taken(): Promise<void>;
  /** The batch that the present items belong to. */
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
  /** Events on which the host still works: how many it got since it was last waited for, and how many it may get. */
  let given = 0;
  let portion = PORTION_MIN;
  /** The pause between two commits. By a timer: after a clock was set back, a comparison of times would make hours of it. */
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
          // A running commit has read the state already: the next one saves what is new.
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
        // An item that came ahead of others must not confirm them, nor one that had waited for its key.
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
