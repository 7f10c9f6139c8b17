/** Holds a long backlog to the speed of the host's storage, so that neither memory nor a crash grows with it. */
import { nextTurn } from '@tarvesk/crypto';
import { sleep } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import { SPENT_MAX, spentKeys } from '../storing/spent-keys.ts';

export const ROWS_PER_TURN = 25;
/** Rows between two commits. One batch may be with the host while the next is read: fewer than the saved seen keys. */
const BATCH_ROWS = 900;
/** Senders are told "received" at the end of the backlog, and in a very long one after this many batches. */
const BATCHES_PER_RECEIPTS = 10;
const STORAGE_RETRY_MS = 2000;
const WAITING_MS = 250;

/** The reader waits for this function after every `ROWS_PER_TURN` rows. */
export function backlogPace(c: Client): () => Promise<void> {
  let batchEnd = 0;
  let batches = 0;
  let storing: Promise<boolean> = Promise.resolve(true);

  const store = (): Promise<boolean> => c.delivery.commits.running ?? c.commit({ force: true });

  return async () => {
    await nextTurn();
    while (!c.link.connection.isOver && c.epoch.mustPause()) await sleep(WAITING_MS);
    if (!c.delivery.acknowledges()) return;
    await c.delivery.commits.taken();
    if (spentKeys(c) > SPENT_MAX - ROWS_PER_TURN) await c.delivery.commits.running;
    if ((c.delivery.commits.pending?.stored.length ?? 0) < BATCH_ROWS) return;
    while (!(await storing) && !c.link.connection.isOver) {
      await sleep(STORAGE_RETRY_MS);
      storing = store();
    }
    storing = store();
    if (++batches % BATCHES_PER_RECEIPTS === 0) c.messages.flushConfirmations();
    // A message that doesn't open yet keeps all behind it unconfirmed, and after a crash the homeserver would send that again.
    // What is more than the device remembers as seen would be shown twice.
    while (!c.link.connection.isOver && c.delivery.undecrypted.size > 0 && (c.ackSeq ?? 0) < batchEnd)
      await sleep(WAITING_MS);
    batchEnd = c.cursor;
  };
}
