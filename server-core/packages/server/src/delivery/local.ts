/** Hands an envelope to a user of this server: into the history, onto the open sockets, to the sleeping phones. */
import type { DeliveredCounter, Delivery, Envelope, Live, PushWake } from '../services.ts';
import type { Store } from '../store/index.ts';
import type { Gone } from './gone.ts';
import { isServiceEnvelope } from './service-envelope.ts';

export interface LocalDeliveryOptions {
  store: Pick<Store, '_tx' | 'getPrivacy' | 'addPeer' | 'heldCopies' | 'appendHistory'>;
  live: Pick<Live, 'notify'>;
  wakePush: PushWake['wakePush'];
  bumpDelivered: DeliveredCounter['bumpDelivered'];
}

export interface LocalDelivery extends Pick<Delivery, 'isBlockedBy' | 'deliverLocal'> {
  /** For a recipient already known to exist. True also when the envelope is dropped on purpose. */
  deliverToExisting(envelope: Envelope): boolean;
}

export function createLocalDelivery(
  { store, live, wakePush, bumpDelivered }: LocalDeliveryOptions,
  { recipientGone }: Pick<Gone, 'recipientGone'>,
): LocalDelivery {
  const isBlockedBy = (target: string, sender: string | null): boolean =>
    Boolean(sender) && sender !== target && includes(store.getPrivacy(target)?.blocked, sender);

  /** One transaction, so that a message costs one write to the disk. */
  function keep(envelope: Envelope, isBetweenPeople: boolean) {
    const { to, from, roomId, redeliver } = envelope;
    return store._tx(() => {
      if (isBetweenPeople && !roomId) store.addPeer(from, to);
      const held = store.heldCopies(to, envelope);
      // The recipient could not decrypt the first copy and asked for another.
      if (held.repeat && !redeliver) return 'repeat';
      // A chat the user has wiped must not come back by a late retry.
      if (held.purged && !roomId) return 'purged';
      const text = JSON.stringify(envelope);
      const entry = store.appendHistory(to, { roomId: roomId ?? null, envelope, text });
      return { entry, text, isFirst: !held.any };
    });
  }

  function deliverToExisting(envelope: Envelope): boolean {
    const { to, from, msgId, roomId } = envelope;
    // A sender must not learn of the block; rooms have their own rules.
    if (!roomId && isBlockedBy(to, from)) return true;

    const isBetweenPeople = Boolean(from) && from !== to && !isServiceEnvelope(envelope);
    const kept = keep(envelope, isBetweenPeople);
    if (kept === 'repeat') return false;
    if (kept === 'purged') return true;

    live.notify(to, kept.entry, kept.text);
    if (!isBetweenPeople) return true;
    // A message counts once, however many devices have copies of it.
    if (msgId && kept.isFirst) bumpDelivered();
    wakePush(to);
    return true;
  }

  return {
    isBlockedBy,
    deliverToExisting,
    deliverLocal: (envelope) => !recipientGone(envelope.to) && deliverToExisting(envelope),
  };
}

/** Privacy lists come from clients and are stored as they were sent. */
export const includes = (list: unknown, userId: string | null): boolean =>
  Array.isArray(list) && list.includes(userId);
