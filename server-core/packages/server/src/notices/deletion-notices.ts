/**
 * Tells a user's devices that a message was deleted, or the user's homeserver if it is another one.
 *
 * Another homeserver may only report deletions in its own rooms, and in direct chats with its own users.
 */
import { roomDomainOf } from '../federation/index.ts';
import { chatNamed } from '../storage/index.ts';
import { chatOf, type HistoryEntry } from '../store/index.ts';
import type { NoticeParts } from './types.ts';

/** A deleted message. Senders choose the ids, so the chat is named as well. */
export interface Deletion {
  readonly msgId: string;
  readonly roomId: string | null;
  /** The other person of a direct chat. Older homeservers don't name the person, and then their domain stands here. */
  readonly peer?: string | undefined;
  /**
   * For a message in a room: its files are deleted as well. Without `gone` the user may just not see the message any
   * more, since it was moved.
   */
  readonly gone?: boolean | undefined;
  /** If several messages in the room have this id, only the one by this author is deleted. */
  readonly author?: string | undefined;
}

export function createDeletionNotices({ store, storage, live, delivery, rules, routeAway }: NoticeParts) {
  function deliverDeletion(userId: string, { msgId, roomId, peer }: Deletion): void {
    if (delivery.recipientGone(userId)) return;
    const notice = { msgId, roomId, ...(peer && { peer }) };
    const qid = store.pushDeletion(userId, notice);
    store.database.afterwards(() => live.notifyEvent(userId, { type: 'delete', ...notice, qid }));
  }

  /** Deletes a message of a user here and tells the user's devices. False when they were not told. */
  function takeAway(userId: string, deletion: Deletion): boolean {
    const { msgId, roomId, peer, author } = deletion;
    const [first] = store.copiesOf(userId, msgId);
    store.takeAway(userId, msgId, roomId ?? peer ?? userId, author);
    // Older clients have stored the user's own messages without naming the room.
    if (roomId && userId === author) store.takeAway(userId, msgId, userId, author);
    // The user has another message with this id that is older. Some clients know messages by their ids alone and would
    // delete that one, so they are not told.
    if (first && store.copiesOf(userId, msgId).some(({ seq }) => seq === first.seq)) return false;
    deliverDeletion(userId, deletion);
    return true;
  }

  const hasSay = (server: string, { roomId, peer }: Deletion): boolean =>
    roomId
      ? roomDomainOf(roomId, rules.domain) === server
      : peer === server || rules.domainOf(peer) === server;

  /** Whether a copy belongs to the chat. `chat` is a room, a person, or the domain of a homeserver. */
  function isFrom(chat: string, userId: string, { msgId, roomId, envelope }: HistoryEntry): boolean {
    const place = roomId ?? (envelope ? chatOf(userId, envelope) : userId);
    if (place !== userId) return place === chat || rules.domainOf(place) === chat;
    // A copy for the user's own devices names no chat. The room is found by another member's copy.
    const isSame = (copy: HistoryEntry) => copy.roomId !== null && copy.envelope?.from === userId;
    return (store.findMessage(msgId ?? '', isSame)?.roomId ?? chat) === chat;
  }

  return {
    deliverDeletion,
    takeAway,

    async routeDeletion(userId: string, deletion: Deletion): Promise<void> {
      const { peer, ...message } = deletion;
      // The request is signed in the name of the other person's domain, since the user's homeserver believes no other
      // about the chat. This homeserver may have several domains.
      const options = { isAfterthought: true, ...(peer && { as: peer }) };
      const body = { to: userId, ...message, ...(peer && { from: peer }) };
      if (!(await routeAway(userId, 'delete', body, options))) deliverDeletion(userId, deletion);
    },

    /** Asks the peer's homeserver to delete a direct message. The only copy may be there. */
    askToDelete(peer: string, msgId: string, requester: string) {
      const body = { msgId, from: requester, to: peer };
      return routeAway(peer, 'delete-request', body, { isAfterthought: true });
    },

    /** Takes a deletion that another homeserver reports. False when it has no right to. */
    acceptDeletion(userId: string, deletion: Deletion, server: string): boolean {
      const { msgId, roomId, peer, author, gone } = deletion;
      if (!hasSay(server, deletion)) return false;
      if (!roomId) storage.removeOfMessage(chatNamed(userId, peer), msgId);
      else if (gone) storage.removeOfMessage(roomId, msgId, author);
      if (delivery.recipientGone(userId)) return true;

      const chat = roomId ?? peer ?? server;
      const isMeant = (copy: HistoryEntry) =>
        isFrom(chat, userId, copy) && (!author || copy.envelope?.from === author);
      const held = store.copiesOf(userId, msgId);
      // Without a copy here the deletion may have come before its message, or this homeserver has lost it. The devices
      // may still have it, so they are told.
      if (held.length > 0 ? !held.some(isMeant) : store.isPostFor(userId, msgId)) return false;
      takeAway(userId, deletion);
      return true;
    },
  };
}

export type DeletionNotices = ReturnType<typeof createDeletionNotices>;
