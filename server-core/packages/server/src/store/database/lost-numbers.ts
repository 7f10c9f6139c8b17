/** Whoever opens a database may have lost its last events, or all of them, of which devices have confirmed some already. */
import type { Database } from '@tarvesk/platform';

/** Tables whose numbers devices confirm: edits, deletions and receipts; comments. */
const COUNTED = ['queues', 'comments'] as const;

/** Far more than are given out between two syncs of the disk. */
const PERHAPS_LOST = 10_000;

/**
 * Once more given out, such a number would count as known to those devices, and its event would never be shown. A server gives
 * out far fewer than a thousand numbers a second, so the time lies above all of them.
 */
export function skipLostNumbers(database: Database, now: number): void {
  const begin = database.prepare(`INSERT INTO sqlite_sequence (name, seq)
    SELECT ?1, 0 WHERE NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = ?1)`);
  const skip = database.prepare('UPDATE sqlite_sequence SET seq = max(seq + ?, ?) WHERE name = ?');
  for (const table of COUNTED) {
    begin.run(table);
    skip.run(PERHAPS_LOST, now, table);
  }
}
