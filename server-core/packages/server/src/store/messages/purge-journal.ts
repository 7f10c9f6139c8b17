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

/** The parameters are those of `entriesFor`. First all ids: without them each message would have the whole journal read. */
export const IS_ENTRY = `userId = ? AND msgId IN (?, ?, ?, ?)
  AND (msgId IN (?, ?, ?) OR (roomId IS ? AND server IS NULL))`;

/** An older homeserver deletes direct messages without naming the other side: that holds for all of its users. */
export const entriesFor = (
  userId: string,
  msgId: string,
  chat: string,
  { roomId, from }: Partial<Pick<Envelope, 'roomId' | 'from'>> = {},
) => {
  const entries = [chat, byAuthor(chat, from), homeOf(chat)].map((place) => entryOf(msgId, place));
  return [userId, msgId, ...entries, ...entries, roomId || null];
};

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
