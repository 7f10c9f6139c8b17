/** A power cut takes back the events of the last moment, of which devices may have confirmed some already. */
import type { Database } from '@tarvesk/platform';

/** Tables whose numbers devices confirm: edits, deletions and receipts; comments; the log of deletions. */
export const COUNTED = ['queues', 'comments', 'del_log'] as const;

/** Far more than are given out between two syncs of the disk. */
const PERHAPS_LOST = 10_000;

/** Once more given out, such a number would count as known to those devices, and its event would never be shown. */
export function skipLostNumbers(database: Database): void {
  const skip = database.prepare('UPDATE sqlite_sequence SET seq = seq + ? WHERE name = ?');
  for (const table of COUNTED) skip.run(PERHAPS_LOST, table);
}
