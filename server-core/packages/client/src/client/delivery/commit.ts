/** Has the host store what it was handed, moves the positions, and only then acknowledges to the homeserver. */
import { after } from '../../util/timers.ts';
import type { DeliveryApi } from '../types/api-delivery.ts';
import type { Client } from '../types/client.ts';
import type { PendingBatch } from '../types/fields.ts';
import { ceilings, emptyBatch, mergeBatches, type Positions } from './positions.ts';

const RESULTS_MS = 20_000;
const RETRY_MS = 2000;
/** A state write serializes and encrypts everything, so a backlog is gathered for longer. */
const BACKLOG_DELAY_MS = 1200;

type Needs = Pick<
  Client,
  | '_ackCeiling'
  | '_caughtUp'
  | '_commitAgain'
  | '_commitRun'
  | '_commitT'
  | '_committing'
  | '_cursorFrozen'
  | '_lastCommitAt'
  | '_log'
  | '_pend'
  | '_promoteSeen'
  | '_psStuck'
  | '_scheduleCommit'
  | '_seenSet'
  | '_sendAck'
  | '_track'
  | '_undec'
  | 'commit'
  | 'commitDelayMs'
  | 'commitMinIntervalMs'
  | 'cursor'
  | 'persistHook'
  | 'position'
  | 'seen'
>;
type CommitApi = Pick<DeliveryApi, '_track' | '_trackQ' | 'commit' | '_scheduleCommit' | '_ackCeiling'>;

const isPromise = (value: unknown): value is PromiseLike<unknown> =>
  typeof value === 'object' && value !== null && 'then' in value && typeof value.then === 'function';
const settled = (result: PromiseLike<unknown>): Promise<unknown> =>
  Promise.resolve(result).catch(() => undefined);

export function committing(c: Needs): CommitApi {
  async function hostResults({ ps, seq }: PendingBatch): Promise<void> {
    if (ps.length === 0) return;
    const late = Promise.withResolvers<boolean>();
    const limit = after(RESULTS_MS, () => late.resolve(true));
    const isLate = await Promise.race([Promise.all(ps).then(() => false), late.promise]);
    limit.stop();
    if (!isLate) return;
    c._psStuck = (c._psStuck ?? 0) + 1;
    c._log(
      `[sync] приложение не подтвердило ${ps.length} событий за 20 с — фиксируем порцию (seq≤${seq}), раз ${c._psStuck}`,
    );
  }

  /** One function writes texts and state together, so the state must hold the new positions already. */
  async function storeAtOnce(hook: () => unknown, batch: PendingBatch, ceiling: Positions): Promise<void> {
    const { seen } = c;
    const takeBack = c.position.confirm(batch, ceiling);
    c._promoteSeen(batch.seenPend);
    try {
      await hook();
    } catch (error) {
      takeBack();
      c.seen = seen;
      for (const key of [...seen, ...batch.seenPend]) c._seenSet.add(key);
      throw error;
    }
  }

  async function store(batch: PendingBatch): Promise<void> {
    // Taken now: an item that is let go meanwhile reaches the host's storage with the next batch only.
    const ceiling = ceilings(c._undec.values());
    await hostResults(batch);
    const hook = c.persistHook;
    if (typeof hook === 'function') {
      await storeAtOnce(hook, batch, ceiling);
      for (const done of batch.stored ?? []) done();
      return;
    }
    await hook?.saveMessages();
    c.position.confirm(batch, ceiling);
    c._promoteSeen(batch.seenPend);
    for (const done of batch.stored?.splice(0) ?? []) done();
    await hook?.saveState();
  }

  async function run(batch: PendingBatch): Promise<boolean> {
    try {
      await store(batch);
      c._sendAck();
      return true;
    } catch {
      // Nothing was acknowledged; the same batch is tried again.
      c._pend = mergeBatches(batch, c._pend);
      c._scheduleCommit(RETRY_MS);
      return false;
    } finally {
      c._lastCommitAt = Date.now();
      c._committing = false;
      c._commitRun = null;
      if (c._commitAgain) {
        c._commitAgain = false;
        c._scheduleCommit(0);
      }
    }
  }

  return {
    _track({ seq = 0, qkind, qid = 0, p, stored: done }) {
      c._pend ??= emptyBatch();
      const batch = c._pend;
      // Behind a gap only what is known to be complete may be acknowledged.
      batch.seq = Math.max(batch.seq, c._cursorFrozen ? Math.min(seq, c.cursor) : seq);
      if (qkind && qid > (batch.q[qkind] ?? 0)) batch.q[qkind] = qid;
      if (isPromise(p)) batch.ps.push(settled(p));
      if (done) {
        batch.stored ??= [];
        batch.stored.push(done);
      }
      c._scheduleCommit();
    },

    _trackQ(kind, { qid }, p) {
      c._track({ qkind: kind, qid: Number(qid) || 0, p });
    },

    _scheduleCommit(ms) {
      if (c._commitT) return;
      const delay = c._caughtUp ? c.commitDelayMs : Math.max(c.commitDelayMs, BACKLOG_DELAY_MS);
      c._commitT = after(ms ?? delay, () => {
        c._commitT = null;
        return c.commit();
      });
    },

    async commit({ force = false } = {}) {
      if (c._committing) {
        c._commitAgain = true;
        return false;
      }
      c._commitT?.stop();
      c._commitT = null;
      const batch = c._pend;
      if (!batch) return true;
      const wait = c._lastCommitAt + c.commitMinIntervalMs - Date.now();
      if (!force && wait > 0) {
        c._scheduleCommit(wait);
        return false;
      }
      c._committing = true;
      c._pend = null;
      c._commitRun = run(batch);
      return c._commitRun;
    },

    _ackCeiling: (seq) => Math.min(seq, ceilings(c._undec.values()).seq),
  };
}
