/**
 * Reads a long backlog no faster than the host stores it. Otherwise it would fill the memory, and a crash would lose
 * all that is not stored.
 */
import { nextTurn } from '@tarvesk/crypto';
import { sleep } from '../../../util/timers.ts';
import type { Client } from '../../types/client.ts';
import { SPENT_MAX, spentKeys } from '../storing/spent-keys.ts';

export const ROWS_PER_TURN = 25;
/**
 * How many rows are read between two commits. Two batches may be unstored at once, and the device remembers that many
 * rows as seen.
 */
const BATCH_ROWS = 900;
/** How many batches of a very long backlog pass before senders are told "received". A shorter one tells them at its end. */
const BATCHES_PER_RECEIPTS = 10;
const STORAGE_RETRY_MS = 2000;
const WAITING_MS = 250;

/** Gives a function that the reader waits for after every `ROWS_PER_TURN` rows. */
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
    // Reading waits while a message doesn't open. Nothing behind it is confirmed, so the homeserver would send it all
    // again after a crash, and what the device no longer remembers as seen would be shown twice.
    while (!c.link.connection.isOver && c.delivery.undecrypted.size > 0 && (c.ackSeq ?? 0) < batchEnd)
      await sleep(WAITING_MS);
    batchEnd = c.cursor;
  };
}
