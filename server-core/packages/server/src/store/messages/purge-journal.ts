/** Writing to the journal of deleted messages, which keeps late retries from bringing them back. */
import type { StoreCore } from '../database/core.ts';

/** An id that stands in the journal already gets the new time. */
export function journalPurged(core: StoreCore, userId: string, msgIds: Iterable<unknown>): void {
  const at = core.now();
  const insert = core._p(
    'INSERT INTO purged (userId, msgId, at) VALUES (?, ?, ?) ON CONFLICT (userId, msgId) DO UPDATE SET at = excluded.at',
  );
  core._tx(() => {
    for (const msgId of msgIds) if (msgId && typeof msgId === 'string') insert.run(userId, msgId, at);
  });
}
