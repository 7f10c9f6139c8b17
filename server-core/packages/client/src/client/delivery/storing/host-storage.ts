/** Has the host store one batch. The positions move once its texts are written, and never before. */
import { AppError } from '@tarvesk/basics';
import { nextTurn } from '@tarvesk/crypto';
import { pause } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import { ceilings, type PendingBatch, type Positions } from './positions.ts';

/** The longest silence of a host that works on events. */
const RESULTS_MS = 20_000;
/** A browser may forget a write while its page sleeps. Without this end nothing would be stored until the page is closed. */
const WRITE_MS = 60_000;

/** False when it has not ended in time. */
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

/** Fails together with the host's storage. Nothing of the batch counts as stored then. */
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
    // The saved state keeps the events that the host has not taken.
    await nextTurn();
  }

  /** One function writes texts and state together, so the state must hold the new positions already. */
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
    // The ceiling of this moment counts: the text of a message that opens meanwhile is stored with the next batch only.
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
