/** Writing to the journal of deleted messages, which keeps late retries from bringing them back. */
import { type Envelope, homeOf } from '@tarvesk/wire';
import type { StoreCore } from '../database/core.ts';

/**
 * Senders choose the ids, so an entry names the chat as well. One without stands for every direct chat: older releases wrote
 * no other, and a user may erase what he lists of any.
 */
const entryOf = (msgId: string, chat: string | null): string => (chat ? `${chat} ${msgId}` : msgId);

/** In a room others may have written under the same id: what one of them has deleted keeps only his own from coming. */
export const byAuthor = (chat: string, author: string | null | undefined): string =>
  author && chat.startsWith('!') ? `${chat} ${author}` : chat;

/**
 * Whether the message was deleted in this chat. An older homeserver deletes direct messages without naming the other side: that
 * holds for all of its users. Every message asks, so each entry is looked up by itself: any other form reads more.
 */
export function isInJournal(
  core: StoreCore,
  userId: string,
  msgId: string,
  chat: string,
  { roomId, from }: Partial<Pick<Envelope, 'roomId' | 'from'>> = {},
): boolean {
  return core._has`SELECT 1 FROM purged WHERE userId = ${userId} AND msgId = ${entryOf(msgId, chat)}
    UNION ALL SELECT 1 FROM purged WHERE userId = ${userId} AND msgId = ${entryOf(msgId, byAuthor(chat, from))}
    UNION ALL SELECT 1 FROM purged WHERE userId = ${userId} AND msgId = ${entryOf(msgId, homeOf(chat))}
    UNION ALL SELECT 1 FROM purged
      WHERE userId = ${userId} AND msgId = ${msgId} AND roomId IS ${roomId || null} AND server IS NULL`;
}

/** An id that stands in the journal already gets the new time. */
export function journalPurged(
  core: StoreCore,
  userId: string,
  msgIds: Iterable<unknown>,
  chat: string | null,
): void {
  const at = core.now();
  core._tx(() => {
    for (const msgId of msgIds) {
      if (!msgId || typeof msgId !== 'string') continue;
      core._run`INSERT INTO purged (userId, msgId, at) VALUES (${userId}, ${entryOf(msgId, chat)}, ${at})
        ON CONFLICT (userId, msgId) DO UPDATE SET at = excluded.at, roomId = NULL, server = NULL`;
    }
  });
}
