/** A power cut, or a database file that was deleted, may have lost events that devices have already confirmed. */
import type { Database } from '@tarvesk/platform';

/** The tables whose row numbers devices confirm: events such as edits and receipts, and comments. */
const COUNTED = ['queues', 'comments'] as const;

/** Far more numbers than are given out between two writes to the disk. */
const PERHAPS_LOST = 10_000;

/**
 * Skips the numbers of lost events. A new event with such a number would count as confirmed, and devices would never
 * show it. A homeserver gives out far fewer than a thousand numbers a second, so the time in milliseconds lies above
 * all of them.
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
