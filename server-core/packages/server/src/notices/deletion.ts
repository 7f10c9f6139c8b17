/** Deleting a message for everyone: who may, which copies go, and who is told. */

import type { Envelope } from '@tarvesk/wire';
import type { Delivery } from '../delivery/index.ts';
import { roomDomainOf } from '../federation/index.ts';
import type { Live } from '../realtime/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import type { Rules } from '../rules.ts';
import type { HistoryEntry, Store } from '../store/index.ts';
import type { RouteAway } from './route.ts';
import type { Notices } from './types.ts';

export interface DeletionNeeds {
  store: Pick<Store, '_tx' | 'findMessage' | 'deleteMessage' | 'pushDeletion' | 'copiesOf' | 'markPurged'>;
  live: Pick<Live, 'notifyEvent'>;
  delivery: Pick<Delivery, 'recipientGone'>;
  rules: Pick<Rules, 'domain' | 'domainOf' | 'isLocal'>;
  routeAway: RouteAway;
  rooms: Pick<RoomDispatcher, 'mayModerate' | 'unpinDeleted'>;
}

type Operations = Pick<Notices, 'performDelete' | 'deliverDeletion' | 'routeDeletion' | 'acceptDeletion'>;

const partiesOf = (envelope: Envelope | null): string[] =>
  [envelope?.from, envelope?.to].filter((user): user is string => typeof user === 'string' && user !== '');

export function createDeletion({
  store,
  live,
  delivery,
  rules,
  routeAway,
  rooms,
}: DeletionNeeds): Operations {
  function mayDelete({ roomId, envelope }: HistoryEntry, requester: string): boolean {
    if (!requester) return false;
    if (!roomId) return partiesOf(envelope).includes(requester);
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
  function keepDeletion(userId: string, msgId: string, roomId: string | null): () => void {
    if (delivery.recipientGone(userId)) return () => {};
    const qid = store.pushDeletion(userId, { msgId, roomId });
    return () => live.notifyEvent(userId, { type: 'delete', msgId, roomId, qid });
  }

  const deliverDeletion: Notices['deliverDeletion'] = (userId, msgId, roomId) =>
    keepDeletion(userId, msgId, roomId)();

  const routeDeletion: Notices['routeDeletion'] = async (userId, msgId, roomId, as) => {
    const options = as === undefined ? { verify: true } : { verify: true, as };
    if (!(await routeAway(userId, 'delete', { to: userId, msgId, roomId }, options))) {
      deliverDeletion(userId, msgId, roomId);
    }
  };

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

  /** Gives who is told. Devices may go by the id alone, so whoever keeps an earlier message with it is not. */
  function remove(msgId: string, message: HistoryEntry): string[] {
    const { seq, roomId, envelope } = message;
    const parties = partiesOf(envelope);
    // Together: a message that is gone here while its devices keep it could not be deleted any more.
    const { told, announce } = store._tx(() => {
      const holders = store.deleteMessage(msgId, message);
      const concerned = new Set([...holders, ...(roomId ? parties.slice(0, 1) : parties)]);
      const told = [...concerned].filter(
        (userId) => !store.copiesOf(userId, msgId).some((left) => left.seq < seq),
      );
      const here = told.filter(rules.isLocal);
      return { told, announce: here.map((userId) => keepDeletion(userId, msgId, roomId)) };
    });
    for (const tellDevices of announce) tellDevices();
    if (roomId) unpin(roomId, msgId);
    // Other servers believe the home of the room, of the author or of the chat partner.
    const speaker = roomId ? undefined : parties.find(rules.isLocal);
    const elsewhere = told.filter((userId) => !rules.isLocal(userId));
    for (const userId of elsewhere) void routeDeletion(userId, msgId, roomId, speaker);
    return told;
  }

  return {
    deliverDeletion,
    acceptDeletion(userId, msgId, roomId, server) {
      if (delivery.recipientGone(userId)) return true;
      // The first copy is the message itself; a later one may bear its id to gain a say.
      const [held] = store.copiesOf(userId, msgId);
      if (held && !hasSay(server, held, roomId)) return false;
      store.markPurged(userId, [msgId]);
      deliverDeletion(userId, msgId, roomId);
      return true;
    },
    routeDeletion,
    performDelete(msgId, requester) {
      // Several messages may bear the id. Each is judged for itself, so a stranger's copy shields no other.
      const next = () => store.findMessage(msgId, (copy) => mayDelete(copy, requester));
      let message = next();
      if (!message) return store.findMessage(msgId) ? { ok: false, code: 403 } : { ok: true, gone: true };
      const told = new Set<string>();
      for (; message; message = next()) {
        for (const userId of remove(msgId, message)) told.add(userId);
      }
      return { ok: true, affected: told.size };
    },
  };
}
