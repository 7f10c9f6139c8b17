/** Has the host store one batch of messages. They count as stored once their texts are written, and never before. */
import { AppError } from '@tarvesk/basics';
import { nextTurn } from '@tarvesk/crypto';
import { pause } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import { ceilings, type PendingBatch, type Positions } from './positions.ts';

/** How long a host may work on events without finishing one. */
const RESULTS_MS = 20_000;
/**
 * How long the host may take to write. A browser may forget a write while its page sleeps, and nothing more would be
 * stored until the page is closed.
 */
const WRITE_MS = 60_000;

/** Whether the work has ended in time. */
const endsWithin = async (ms: number, work: unknown): Promise<boolean> =>
  (await Promise.race([Promise.resolve(work).then(() => true), pause(ms)])) === true;

async function written(write: unknown): Promise<void> {
  if (!(await endsWithin(WRITE_MS, write)))
    throw new AppError('хост не говорит, сохранил ли он', { code: 'not-stored' });
}

/** Calls each function once. A batch that fails is stored again, and they must not run twice. */
function callAll(waiting: (() => unknown)[]): void {
  for (const done of waiting.splice(0)) done();
}

/** Has the host store a batch. When that fails, nothing of the batch counts as stored. */
export function hostStorage(c: Client): (batch: PendingBatch) => Promise<void> {
  async function hostResults({ ps, late }: PendingBatch): Promise<void> {
    let settled = 0;
    const all = Promise.all(ps.map((result) => result.then(() => settled++)));
    // A slow host may need minutes for a backlog. It is given up only when no further event was taken for a while.
    for (let before = -1; settled > before; ) {
      before = settled;
      if (await endsWithin(RESULTS_MS, all)) return;
    }
    late.reject(new AppError('нет ответа', { code: 'timeout' }));
    // Meanwhile the events that the host has not taken are added to the state that is saved.
    await nextTurn();
  }

  /** One function of the host writes texts and state together, so the state must already hold the new positions. */
  async function storeAtOnce(hook: () => unknown, batch: PendingBatch, ceiling: Positions): Promise<void> {
    const takeBack = c.delivery.position.confirm(batch, ceiling);
    const waysBack = batch.stored.map((done) => done());
    try {
      await written(hook());
    } catch (error) {
      takeBack();
      for (const back of waysBack.reverse()) back?.();
      throw error;
    }
  }

  return async (batch) => {
    // The ceiling is taken before the host writes. A message that opens meanwhile is stored only with the next batch.
    const ceiling = ceilings(c.delivery.undecrypted.values());
    await hostResults(batch);
    const hook = c.persistHook;
    if (typeof hook === 'function') {
      await storeAtOnce(hook, batch, ceiling);
    } else {
      await written(hook?.saveMessages());
      c.delivery.position.confirm(batch, ceiling);
      callAll(batch.stored);
      await written(hook?.saveState());
    }
    callAll(batch.saved);
  };
}
