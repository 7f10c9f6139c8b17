/** Deleting a message for everyone: who may, which copies go, and who is told. */

import type { Envelope } from '@tarvesk/wire';
import { roomDomainOf } from '../federation/index.ts';
import { participantsOf } from '../rooms/index.ts';
import type { HistoryEntry } from '../store/index.ts';
import type { DeleteOutcome, NoticeParts } from './types.ts';

const partiesOf = (envelope: Envelope | null): string[] =>
  [envelope?.from, envelope?.to].filter((user): user is string => typeof user === 'string' && user !== '');

/** Of a room message the author's own copies name neither the room nor a peer. */
const mayStandIn = ({ roomId, envelope }: HistoryEntry, chat: string | null): boolean =>
  roomId === chat || (roomId === null && envelope?.kind === 'selfsync' && !envelope.sp);

export function createDeletion({ store, live, delivery, rules, routeAway, rooms }: NoticeParts) {
  const isElsewhere = (userId: string): boolean => !rules.isLocal(userId);

  function mayDelete({ roomId, envelope }: HistoryEntry, requester: string): boolean {
    if (!requester) return false;
    // The author's own copies name the chat partner beside the address.
    const isPartner = envelope?.kind === 'selfsync' && envelope.sp === requester;
    if (!roomId) return isPartner || partiesOf(envelope).includes(requester);
    return envelope?.from === requester || rooms.mayModerate(roomId, requester);
  }

  function unpin(roomId: string, msgId: string): void {
    try {
      rooms.unpinDeleted(roomId, msgId);
    } catch {
      // The message itself is gone, and that is what was asked for.
    }
  }

  /** Stores the notice, and gives what tells the open devices of it. */
  function keepDeletion(userId: string, msgId: string, roomId: string | null, server?: string): () => void {
    if (delivery.recipientGone(userId)) return () => {};
    const qid = store.pushDeletion(userId, { msgId, roomId }, server);
    return () => live.notifyEvent(userId, { type: 'delete', msgId, roomId, qid });
  }

  const deliverDeletion = (userId: string, msgId: string, roomId: string | null): void =>
    keepDeletion(userId, msgId, roomId)();

  /**
   * `as` is the user for whom a direct message is deleted: the notice is signed as this user's domain. With `author` only
   * his message goes.
   */
  async function routeDeletion(
    userId: string,
    msgId: string,
    roomId: string | null,
    as?: string,
    author?: string,
  ): Promise<void> {
    const options = { verify: true, isAfterthought: true, ...(as !== undefined && { as }) };
    const body = { to: userId, msgId, roomId, ...(author && { author }) };
    if (!(await routeAway(userId, 'delete', body, options))) {
      deliverDeletion(userId, msgId, roomId);
    }
  }

  /** The homes of the author, of the chat partner and of the room have a say over a copy. */
  function hasSay(server: string, held: HistoryEntry, namedRoom: string | null): boolean {
    const { roomId, msgId, envelope } = held;
    const { from, to, sp, kind } = envelope ?? {};
    if ([from, to, sp].some((userId) => rules.domainOf(userId) === server)) return true;
    // An author's own copy of a room message names no room: another member's does, else the notice has to.
    const isOwnCopy = kind === 'selfsync' && !sp;
    const isSamePost = (copy: HistoryEntry) => copy.roomId !== null && copy.envelope?.from === from;
    const room =
      roomId ?? (isOwnCopy ? (store.findMessage(msgId ?? '', isSamePost)?.roomId ?? namedRoom) : null);
    return room !== null && roomDomainOf(room, rules.domain) === server;
  }

  /**
   * Who elsewhere has to do with the message, also where this server knows no copy: a group that encrypts for each
   * member keeps its messages with their servers. Devices go by the id alone, which is the sender's choice, so a later
   * message takes the first one with it only in a moderator's name. Where the author is the only member here, his own copy
   * is all there is.
   */
  function concernedElsewhere(
    msgId: string,
    { seq, envelope }: HistoryEntry,
    roomId: string | null,
    requester: string,
  ): string[] {
    if (!roomId) return partiesOf(envelope).filter(isElsewhere);
    const first = store.findMessage(msgId, (copy) => copy.roomId === roomId);
    if (first && first.seq !== seq && !rooms.mayModerate(roomId, requester)) return [];
    const room = store.getRoom(roomId);
    const members = room?.type === 'group' && !room.gk ? participantsOf(room) : [];
    return [...new Set([...partiesOf(envelope).slice(0, 1), ...members])].filter(isElsewhere);
  }

  /** Gives who is told. Devices may go by the id alone, so whoever keeps an earlier message with it is not. */
  function remove(msgId: string, message: HistoryEntry, requester: string, chat: string | null): string[] {
    const { seq, roomId, envelope } = message;
    const parties = partiesOf(envelope);
    const elsewhere = concernedElsewhere(msgId, message, roomId ?? chat, requester);
    // Together: a message that is gone here while its devices keep it could not be deleted any more.
    const { here, announce } = store._tx(() => {
      const holders = store.deleteMessage(msgId, message);
      const concerned = new Set([...holders, ...(roomId ? parties.slice(0, 1) : parties)]);
      const here = [...concerned].filter(rules.isLocal).filter((userId) => {
        const left = store.copiesOf(userId, msgId);
        // Also for an author of whom no copy is held: his devices may still have some to send.
        if (left.length === 0) store.markPurged(userId, [msgId], { roomId });
        return !left.some((copy) => copy.seq < seq);
      });
      return { here, announce: here.map((userId) => keepDeletion(userId, msgId, roomId)) };
    });
    for (const tellDevices of announce) tellDevices();
    if (roomId) unpin(roomId, msgId);
    // Other servers believe the home of the room, of the author or of the chat partner.
    const inRoom = roomId ?? chat;
    const speaker = inRoom ? undefined : parties.find(rules.isLocal);
    const author = inRoom && !roomId ? envelope?.from : undefined;
    for (const userId of elsewhere) void routeDeletion(userId, msgId, inRoom, speaker, author);
    return [...here, ...elsewhere];
  }

  return {
    deliverDeletion,
    /** A deletion notice from another server; false when that server has no say over the user's copy. */
    acceptDeletion(
      userId: string,
      msgId: string,
      roomId: string | null,
      server: string,
      author?: unknown,
    ): boolean {
      if (delivery.recipientGone(userId)) return true;
      // The first copy is the message itself; a later one may bear its id to gain a say.
      const [held] = store.copiesOf(userId, msgId);
      if (held && !hasSay(server, held, roomId)) return false;
      if (held && author && held.envelope?.from !== author) return false;
      // Otherwise the next device that reads the history would show it again.
      if (held) store.deleteMessage(msgId, held);
      store.markPurged(userId, [msgId], { roomId, server: held ? null : server });
      keepDeletion(userId, msgId, roomId, server)();
      return true;
    },
    routeDeletion,
    /** Asks the peer's server to delete a direct message, of which it may hold the only copy. */
    async askToDelete(peer: string, msgId: string, requester: string) {
      const body = { msgId, from: requester, to: peer };
      await routeAway(peer, 'delete-request', body, { verify: true, isAfterthought: true });
    },
    /**
     * Several messages may bear the id: `chat` is the room whose message is meant, or null for a direct one. Without it
     * all go that the requester may delete.
     */
    performDelete(msgId: string, requester: string, chat?: string | null): DeleteOutcome {
      const isMeant = (copy: HistoryEntry) => chat === undefined || mayStandIn(copy, chat);
      // Each is judged for itself, so a stranger's copy shields no other.
      const next = () => store.findMessage(msgId, (copy) => isMeant(copy) && mayDelete(copy, requester));
      let message = next();
      if (!message)
        return store.findMessage(msgId, isMeant) ? { ok: false, code: 403 } : { ok: true, gone: true };
      const told = new Set<string>();
      for (; message; message = next()) {
        for (const userId of remove(msgId, message, requester, chat ?? null)) told.add(userId);
      }
      return { ok: true, affected: told.size };
    },
  };
}
