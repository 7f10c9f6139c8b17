/** The journal of deleted messages. It keeps copies that arrive late from bringing a message back. */
import { type Envelope, homeOf } from '@tarvesk/wire';
import type { StoreCore } from '../database/core.ts';

/**
 * Senders choose the message ids, so an entry names the chat as well. Without a chat it counts for all direct chats:
 * older releases have written such entries, and users may delete messages by their ids alone.
 */
const entryOf = (msgId: string, chat: string | null): string => (chat ? `${chat} ${msgId}` : msgId);

/**
 * In a room several authors may use the same id. When one author's message is deleted, only copies from this author are
 * kept out.
 */
export const byAuthor = (chat: string, author: string | null | undefined): string =>
  author && chat.startsWith('!') ? `${chat} ${author}` : chat;

/**
 * Whether the message was deleted in this chat. Some homeservers don't say with whom the chat was: then the entry
 * counts for the chats with all of their users. There are four queries, since each is a quick look into the index.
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

/** Enters messages into the journal. An entry that exists gets the new time. */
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
