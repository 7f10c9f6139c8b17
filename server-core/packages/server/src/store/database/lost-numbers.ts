/** Keeps devices from missing events after the database has lost its last ones, as in a power cut. */
import type { Database } from '@tarvesk/platform';

/** The tables whose row numbers devices confirm: events such as edits and receipts, and comments. */
const COUNTED = ['queues', 'comments'] as const;

/** At least so many numbers are skipped: far more than are given out between two writes to the disk. */
const PERHAPS_LOST = 10_000;

/**
 * Skips numbers that lost events may have had. Devices have confirmed those, and would never show a new event with such
 * a number. The time in milliseconds lies above them, since there are far fewer than a thousand a second.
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
