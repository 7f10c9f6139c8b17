/** Writing to the journal of deleted messages, which keeps late retries from bringing them back. */
import type { StoreCore } from '../database/core.ts';

/** A message that was deleted for everyone. What a user only wiped from a direct chat may still come in a room. */
export interface RoomDeletion {
  readonly roomId: string | null;
  /** The homeserver that told of it before the message was here; null when its right to do so has been tested. */
  readonly server?: string | null;
}

/** An id that stands in the journal already gets the new time. */
export function journalPurged(
  core: StoreCore,
  userId: string,
  msgIds: Iterable<unknown>,
  { roomId, server = null }: RoomDeletion = { roomId: null },
): void {
  const at = core.now();
  core._tx(() => {
    for (const msgId of msgIds) {
      if (!msgId || typeof msgId !== 'string') continue;
      core._run`INSERT INTO purged (userId, msgId, at, roomId, server)
        VALUES (${userId}, ${msgId}, ${at}, ${roomId}, ${server})
        ON CONFLICT (userId, msgId) DO UPDATE SET at = excluded.at,
          server = CASE WHEN excluded.roomId IS NULL THEN server ELSE excluded.server END,
          roomId = coalesce(excluded.roomId, roomId)`;
    }
  });
}
