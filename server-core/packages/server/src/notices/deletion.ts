/**
 * Deletes a message for everyone.
 *
 * Senders choose the ids of messages, so several may bear the same one. Each of them is judged for itself, by a copy that lies
 * here: it goes if the requester means its chat and may delete it there. Then all users of this homeserver lose it, with its
 * files, and their devices and the homeservers of the others are told.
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
  /** Null in a direct chat. */
  readonly roomId: string | null;
  /** The two people of a direct chat; in Favourites it is one. */
  readonly parties: readonly string[];
  /** The position of the copy by which it was found. */
  readonly seq: number;
}

/** An author's copy for the own devices is addressed to the author, and names the other person apart. */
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
    // An own copy that names nobody else is from Favourites, or an older device has kept it of a room.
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

  /** Of a group that encrypts for each member: those elsewhere have their copies at their homeservers. */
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
      // The message itself is gone, and that is what was asked for.
    }
  }

  /** Gives the users who are told. */
  function remove(message: Message): string[] {
    const { msgId, author, roomId, parties, seq } = message;
    // The author's devices may still have copies to send, also when none lies here.
    const holders = new Set(roomId ? [author, ...store.holdersOf(msgId, roomId, author)] : parties);
    const told: string[] = [];
    // One transaction: a device that kept the message without a notice could never have it deleted.
    store._tx(() => {
      for (const userId of holders)
        if (rules.isLocal(userId) && takeAway(userId, noticeFor(userId, message))) told.push(userId);
    });
    removeFiles(message);

    const other = roomId && store.findMessage(msgId, (copy) => copy.roomId === roomId);
    if (roomId && !other) unpin(roomId, msgId);
    const elsewhere = [...new Set(roomId ? [author, ...membersOf(roomId)] : parties)].filter(isElsewhere);
    // Some homeservers go by the id alone, and would delete an earlier message of the room that bears it.
    if (!other || other.seq > seq)
      for (const userId of elsewhere) void routeDeletion(userId, noticeFor(userId, message));
    return [...told, ...elsewhere];
  }

  /** No copy lies here yet, but some may be on their way to members elsewhere. A journal itself keeps out what comes later. */
  function followElsewhere(msgId: string, roomId: string, author: string): void {
    const members = membersOf(roomId);
    if (store.getRoom(roomId)?.gk || !members.includes(author)) return;
    for (const userId of members.filter(isElsewhere))
      void routeDeletion(userId, { msgId, roomId, author, gone: true });
  }

  return {
    /** `chat`: the room, or the other person. Without it all messages with the id go that the requester may delete. */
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

      // A message that only the other homeserver has may have left its files here.
      if (chat && !isRoom(chat)) storage.removeOfMessage(chatNamed(requester, chat), msgId);
      if (store.findMessage(msgId, isMeant)) return { ok: false, code: 403 };
      if (chat && isRoom(chat)) followElsewhere(msgId, chat, requester);
      return { ok: true, gone: true };
    },
  };
}
