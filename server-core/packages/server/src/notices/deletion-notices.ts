/**
 * Tells users that a message is gone: their devices here, and their homeservers elsewhere. A notice from another homeserver is
 * believed about the rooms and the people of that one only, and takes nothing from another chat.
 */
import { roomDomainOf } from '../federation/index.ts';
import { chatNamed } from '../storage/index.ts';
import { chatOf, type HistoryEntry } from '../store/index.ts';
import type { NoticeParts } from './types.ts';

/** The message that is gone. Senders choose the ids, so the chat is named as well. */
export interface Deletion {
  readonly msgId: string;
  readonly roomId: string | null;
  /** The other person of a direct chat. Some homeservers don't name the person: then their domain stands here. */
  readonly peer?: string | undefined;
  /** Of a room's message: its files go as well. Without this it may only have moved out of the user's sight. */
  readonly gone?: boolean | undefined;
  /** Of several messages in a room that bear the id only this author's goes. */
  readonly author?: string | undefined;
}

export function createDeletionNotices({ store, storage, live, delivery, rules, routeAway }: NoticeParts) {
  function deliverDeletion(userId: string, { msgId, roomId, peer }: Deletion): void {
    if (delivery.recipientGone(userId)) return;
    const notice = { msgId, roomId, ...(peer && { peer }) };
    const qid = store.pushDeletion(userId, notice);
    store.database.afterwards(() => live.notifyEvent(userId, { type: 'delete', ...notice, qid }));
  }

  /** From a user of this homeserver. True when the devices are told. */
  function takeAway(userId: string, deletion: Deletion): boolean {
    const { msgId, roomId, peer, author } = deletion;
    const [first] = store.copiesOf(userId, msgId);
    store.takeAway(userId, msgId, roomId ?? peer ?? userId, author);
    // Older devices have kept own messages without naming the room.
    if (roomId && userId === author) store.takeAway(userId, msgId, userId, author);
    // Some devices know messages by the id alone, and would delete the first one that bears it.
    if (first && store.copiesOf(userId, msgId).some(({ seq }) => seq === first.seq)) return false;
    deliverDeletion(userId, deletion);
    return true;
  }

  const hasSay = (server: string, { roomId, peer }: Deletion): boolean =>
    roomId
      ? roomDomainOf(roomId, rules.domain) === server
      : peer === server || rules.domainOf(peer) === server;

  /** Whether the user's copy is from that chat: a room, a person, or all people of a homeserver. */
  function isFrom(chat: string, userId: string, { msgId, roomId, envelope }: HistoryEntry): boolean {
    const place = roomId ?? (envelope ? chatOf(userId, envelope) : userId);
    if (place !== userId) return place === chat || rules.domainOf(place) === chat;
    // An own message that names no chat: another member's copy names the room, or nobody knows.
    const isSame = (copy: HistoryEntry) => copy.roomId !== null && copy.envelope?.from === userId;
    return (store.findMessage(msgId ?? '', isSame)?.roomId ?? chat) === chat;
  }

  return {
    deliverDeletion,
    takeAway,

    async routeDeletion(userId: string, deletion: Deletion): Promise<void> {
      const { peer, ...message } = deletion;
      // Other homeservers believe the home of the room, or of the other person.
      const options = { isAfterthought: true, ...(peer && { as: peer }) };
      const body = { to: userId, ...message, ...(peer && { from: peer }) };
      if (!(await routeAway(userId, 'delete', body, options))) deliverDeletion(userId, deletion);
    },

    /** Asks the peer's homeserver to delete a direct message, of which it may hold the only copy. */
    askToDelete(peer: string, msgId: string, requester: string) {
      const body = { msgId, from: requester, to: peer };
      return routeAway(peer, 'delete-request', body, { isAfterthought: true });
    },

    /** Takes a notice of another homeserver; false when it has no say over what the user has. */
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
      // Without any copy the notice is ahead of its message, or this homeserver has lost it: the devices may have it all the same.
      if (held.length > 0 ? !held.some(isMeant) : store.isPostFor(userId, msgId)) return false;
      takeAway(userId, deletion);
      return true;
    },
  };
}

export type DeletionNotices = ReturnType<typeof createDeletionNotices>;
