/**
 * Deletes a message for everyone.
 *
 * Senders choose the ids of messages, so several messages may have the same one. For each of them a stored copy tells
 * the chat and the author. The message is deleted if the user means that chat and may delete it there. Then all copies
 * on this homeserver are deleted with their files, and the devices and other homeservers are told.
 */
import type { Envelope } from '@tarvesk/wire';
import { participantsOf } from '../rooms/index.ts';
import { chatNamed } from '../storage/index.ts';
import type { HistoryEntry } from '../store/index.ts';
import type { Deletion, DeletionNotices } from './deletion-notices.ts';
import type { DeleteOutcome, NoticeParts } from './types.ts';

interface Message {
  readonly msgId: string;
  readonly author: string;
  /** The room, or null for a direct chat. */
  readonly roomId: string | null;
  /** The two people of a direct chat. In Favourites it is one person. */
  readonly parties: readonly string[];
  /** The number of the copy by which the message was found. */
  readonly seq: number;
}

/** A copy for the author's own devices is addressed to the author. The other person stands in `sp`. */
const partiesOf = ({ from, to, sp }: Partial<Envelope>): string[] =>
  [...new Set(from === to ? [from, sp] : [from, to])].filter(
    (user): user is string => typeof user === 'string' && user !== '',
  );

const isRoom = (chat: string): boolean => chat.startsWith('!');

export function createDeletion(
  { store, storage, rules, rooms }: NoticeParts,
  { takeAway, routeDeletion }: DeletionNotices,
) {
  const isElsewhere = (userId: string): boolean => !rules.isLocal(userId);

  function mayDelete({ roomId, msgId, envelope }: HistoryEntry, requester: string): boolean {
    if (!requester || !envelope || !msgId) return false;
    return roomId
      ? rooms.mayTakeAway(roomId, msgId, envelope.from, requester)
      : partiesOf(envelope).includes(requester);
  }

  function isIn({ roomId, envelope }: HistoryEntry, chat: string, requester: string): boolean {
    if (roomId || !envelope) return roomId === chat;
    const parties = partiesOf(envelope);
    // Older clients have stored copies that name only the user. They belong to Favourites or to a room.
    if (parties.length === 1) return parties[0] === requester && (chat === requester || isRoom(chat));
    return parties.includes(chat);
  }

  const messageOf = ({ msgId, roomId, envelope, seq }: HistoryEntry, chat = ''): Message => ({
    msgId: msgId ?? '',
    author: envelope?.from ?? '',
    roomId: roomId ?? (isRoom(chat) ? chat : null),
    parties: partiesOf(envelope ?? {}),
    seq,
  });

  const noticeFor = (userId: string, { msgId, author, roomId, parties }: Message): Deletion =>
    roomId
      ? { msgId, roomId, author, gone: true }
      : { msgId, roomId, peer: parties.find((party) => party !== userId) ?? userId };

  /** A group's members, whose homeservers may have copies of its messages. A channel's posts have no copies. */
  function membersOf(roomId: string): string[] {
    const room = store.getRoom(roomId);
    return room?.type === 'group' ? participantsOf(room) : [];
  }

  function removeFiles({ msgId, author, roomId, parties }: Message): void {
    const peer = parties.find((party) => party !== author);
    if (roomId) storage.removeOfMessage(roomId, msgId, author);
    else storage.removeOfMessage(chatNamed(author, peer), msgId);
  }

  function unpin(roomId: string, msgId: string): void {
    try {
      rooms.unpinDeleted(roomId, msgId);
    } catch {
      // A pin that can't be removed doesn't stop the deletion.
    }
  }

  /** Deletes a message. Gives the users who were told. */
  function remove(message: Message): string[] {
    const { msgId, author, roomId, parties, seq } = message;
    // The author is told in any case: one of the author's devices may still be sending copies.
    const holders = new Set(roomId ? [author, ...store.holdersOf(msgId, roomId, author)] : parties);
    const told: string[] = [];
    // All in one transaction. If a user lost the message but was not told, the devices would keep it for ever.
    store._tx(() => {
      for (const userId of holders)
        if (rules.isLocal(userId) && takeAway(userId, noticeFor(userId, message))) told.push(userId);
    });
    removeFiles(message);

    const other = roomId && store.findMessage(msgId, (copy) => copy.roomId === roomId);
    if (roomId && !other) unpin(roomId, msgId);
    const elsewhere = [...new Set(roomId ? [author, ...membersOf(roomId)] : parties)].filter(isElsewhere);
    // The room has an older message with the same id. Other homeservers are not told then: some know messages by their
    // ids alone, and would delete that one.
    if (!other || other.seq > seq)
      for (const userId of elsewhere) void routeDeletion(userId, noticeFor(userId, message));
    return [...told, ...elsewhere];
  }

  /**
   * Tells other homeservers of a deletion whose message has not come here yet: their members may still get a copy. Rooms
   * with a journal refuse late copies by themselves.
   */
  function followElsewhere(msgId: string, roomId: string, author: string): void {
    const members = membersOf(roomId);
    if (store.getRoom(roomId)?.gk || !members.includes(author)) return;
    for (const userId of members.filter(isElsewhere))
      void routeDeletion(userId, { msgId, roomId, author, gone: true });
  }

  return {
    /**
     * `chat` is the room or the other person. Without it, all messages with this id are deleted that the user may
     * delete.
     */
    performDelete(msgId: string, requester: string, chat?: string): DeleteOutcome {
      const isMeant = (copy: HistoryEntry) => chat === undefined || isIn(copy, chat, requester);
      const done = new Set<number>();
      const next = () =>
        store.findMessage(
          msgId,
          (copy) => !done.has(copy.seq) && isMeant(copy) && mayDelete(copy, requester),
        );
      const told = new Set<string>();
      for (let copy = next(); copy; copy = next()) {
        done.add(copy.seq);
        for (const userId of remove(messageOf(copy, chat))) told.add(userId);
      }
      if (done.size > 0) return { ok: true, affected: told.size };

      // No copy of the message was found here. Its files may be here all the same.
      if (chat && !isRoom(chat)) storage.removeOfMessage(chatNamed(requester, chat), msgId);
      if (store.findMessage(msgId, isMeant)) return { ok: false, code: 403 };
      if (chat && isRoom(chat)) followElsewhere(msgId, chat, requester);
      return { ok: true, gone: true };
    },
  };
}
