/** Erases whole chats, and notes which messages must not come back. */
import { DAY_MS } from '@tarvesk/basics';
import { type Envelope, ownCopyOfEdit, ownCopyOfPost, textsOf } from '@tarvesk/wire';
import { reading } from '../database/columns.ts';
import { num, type StoreCore } from '../database/core.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { sweep } from '../database/sweep.ts';
import { chatRecords } from './chat-records.ts';
import { purgeConversation, thinConversation } from './conversation-purge.ts';
import { inChat } from './copies.ts';
import { member, SENDER } from './envelope-fields.ts';
import { byAuthor, isInJournal, journalPurged } from './purge-journal.ts';

/** A mark that says that everything up to `seq` in the chat with `peer` was erased. */
const toMark = reading({ peer: String, seq: num, at: num });

const forgetLocked = (
  core: StoreCore,
  userId: string,
  msgIds: readonly unknown[],
  chat: string | null,
): number =>
  core._run`DELETE FROM scheduled WHERE userId = ${userId}
    AND msgId IN (SELECT value FROM json_each(${JSON.stringify(textsOf(msgIds))}))
    AND (${chat} IS NULL OR ${chat} IN (peer, roomId))`;

/**
 * Edits that wait for the user's devices, with the same columns as the history. The key of an edit begins with the
 * message id.
 */
const waitingEdits = (userId: string, msgId: string): Sql =>
  sql`SELECT id, userId, ${raw(member('rec', 'msgId'))} AS msgId, ${raw(member('rec', 'roomId'))} AS roomId,
      ${raw(member('rec', 'envelope'))} AS envelope
    FROM queues INDEXED BY idx_q_same
    WHERE userId = ${userId} AND kind = 'edit' AND dedup > ${`${msgId}|`} AND dedup < ${`${msgId}}`}`;

export function purgeOps(core: StoreCore) {
  return {
    /**
     * Erases messages of a user: those of the chat with `peer`, and those that are listed by id or number.
     * `ConversationPurge` describes the options.
     */
    deleteConversation(
      userId: string,
      peer: string | null,
      msgIds: readonly string[],
      seqs: readonly number[] = [],
      {
        strict = false,
        rows = [],
        before = [],
        isLast = true,
      }: { strict?: boolean; rows?: readonly number[]; before?: readonly string[]; isLast?: boolean } = {},
    ): { removed: number; msgIds: string[] } {
      return core._tx(() => {
        const purge = { peer, msgIds, seqs, strict, rows, before, isLast };
        const erased = purgeConversation(core, userId, purge);
        // The peer has erased these messages. Time-locked texts that belong to them wait here, and must not be sent.
        if (strict) forgetLocked(core, userId, erased.msgIds, peer);
        return erased;
      });
    },

    /** Erases most of a long chat, before `deleteConversation` erases the rest. */
    thinConversation: (userId: string, peer: string, until: number) =>
      thinConversation(core, userId, peer, until),

    /**
     * Deletes a message from one chat of a user. With it go the copies for the user's own devices, waiting edits, and a
     * time-locked text that would still open it. None of these comes back. If several messages of the chat have this
     * id, only the one by `author` goes. False when there was none.
     */
    takeAway(userId: string, msgId: string, chat: string, author?: string | null): boolean {
      const own = ownCopyOfPost(msgId);
      const edits = ownCopyOfEdit(msgId, '');
      const mine = sql`AND userId = ${userId} AND (${raw(SENDER)}) = ${userId}
        AND (${inChat(chat)} OR ${inChat(userId)})`;
      const by = author ? sql`AND (${raw(SENDER)}) = ${author}` : raw('');
      return core._tx(() => {
        const taken = core._run`DELETE FROM history INDEXED BY idx_hist_msg
          WHERE msgId = ${msgId} AND userId = ${userId} AND ${inChat(chat)} ${by}`;
        core._run`DELETE FROM history INDEXED BY idx_hist_msg WHERE msgId = ${own} ${mine}`;
        core._run`DELETE FROM history INDEXED BY idx_hist_msg
          WHERE msgId > ${edits} AND msgId < ${`${edits}~`} ${mine}`;
        // A waiting edit goes too. A device that has deleted the message already would show the edit as a new one.
        core._run`DELETE FROM queues WHERE id IN (
          SELECT id FROM (${waitingEdits(userId, msgId)}) WHERE msgId = ${msgId} AND ${inChat(chat)} ${by})`;
        journalPurged(core, userId, [msgId], byAuthor(chat, author));
        journalPurged(core, userId, [own], chat);
        journalPurged(core, userId, [own], userId);
        forgetLocked(core, userId, [msgId], chat);
        core.keepSeq();
        return taken > 0;
      });
    },

    /**
     * Notes that messages were deleted for everyone, and deletes scheduled messages with these ids. Gives the number of
     * deleted scheduled messages.
     */
    markPurged(userId: string, msgIds: readonly unknown[], chat: string | null = null): number {
      journalPurged(core, userId, msgIds, chat);
      return forgetLocked(core, userId, msgIds, chat);
    },

    /** Whether the message was deleted in this chat. Without a chat: whether it was deleted in all direct chats. */
    isPurged: (
      userId: string,
      msgId: string | null | undefined,
      chat = '',
      envelope?: Pick<Envelope, 'roomId' | 'from'>,
    ): boolean => !!msgId && isInJournal(core, userId, msgId, chat, envelope),

    prunePurged: (maxAgeMs = 30 * DAY_MS): Generator<number> =>
      sweep(core, 'purged', 'at < ?', core.now() - maxAgeMs),

    setPurgeMark(userId: string, peer: string | null | undefined, seq: number, at = core.now()): void {
      if (!userId || !peer) return;
      core._run`INSERT INTO purge_marks (userId, peer, seq, at) VALUES (${userId}, ${peer}, ${seq}, ${at})
        ON CONFLICT (userId, peer) DO UPDATE SET seq = max(seq, excluded.seq), at = max(at, excluded.at)`;
    },

    purgeMarks: (userId: string) => chatRecords(core, 'purge_marks', userId, toMark),
  };
}
