/** Hands an envelope to a user of this server: into the history, onto the open sockets, to the sleeping phones. */

import type { Envelope, GoneCode } from '@tarvesk/wire';
import { type Payer, peerPays, userPays } from '../accounts/intake.ts';
import type { Rules } from '../rules.ts';
import type { HistoryEntry } from '../store/index.ts';
import type { Gone } from './gone.ts';
import { isBetweenPeople, noteWritten } from './service-envelope.ts';
import type { DeliveryOptions } from './types.ts';

/** A "dropped" envelope counts as delivered, so that its sender learns nothing. */
type Kept = 'repeat' | 'dropped' | { entry: HistoryEntry; text: string; isFirst: boolean };

/** One with all keys that a device holds is half as long. */
const KEY_NOTE_BYTES = 64 * 1024;

export function createLocalDelivery(
  { store, rules, intake, live, wakePush, bumpDelivered, mayPost, mayPostAway }: DeliveryOptions,
  { recipientGone }: Pick<Gone, 'recipientGone'>,
) {
  const isBlockedBy = (target: string, sender: string | null): boolean =>
    Boolean(sender) && sender !== target && includes(store.getPrivacy(target)?.blocked, sender);

  /**
   * True when `to` has blocked the sender. In a room that both share the block does not count, and only the room itself
   * can say so: `byRoom` is set when its home server brings the envelope. The keys that open what is written there come apart
   * from it, show nothing and are short.
   */
  const isUnwelcome = (envelope: Envelope, byRoom = false): boolean => {
    const { to, from, roomId, msgId, kind } = envelope;
    if (!isBlockedBy(to, from)) return false;
    if (kind === 'ek-share') return JSON.stringify(envelope).length > KEY_NOTE_BYTES;
    return !(roomId && (byRoom || mayPost(roomId, from, msgId, to) === true));
  };

  /**
   * True when the envelope names a room of another server, and that says that the sender is not in it. What the room itself
   * brings is late at most.
   */
  const isOutsider = async (
    { to, from, roomId }: Envelope,
    byRoom = false,
    isRead = false,
  ): Promise<boolean> =>
    Boolean(roomId) &&
    !byRoom &&
    from !== to &&
    mayPost(String(roomId), from) === null &&
    (await mayPostAway?.(String(roomId), from, to, isRead)) === false;

  /** The whole decision and the new row; changes nothing but the store. */
  function keep(envelope: Envelope, byRoom: boolean): Kept {
    const { to, roomId, redeliver } = envelope;
    // A sender must not learn of the block.
    if (isUnwelcome(envelope, byRoom)) return 'dropped';
    noteWritten(store, envelope);
    const held = store.heldCopies(to, envelope);
    // The recipient could not decrypt the first copy and asked for another.
    if (held.full || (held.repeat && !redeliver)) return 'repeat';
    // What was deleted must not come back by a late retry.
    if (held.purged) return 'dropped';
    const text = JSON.stringify(envelope);
    const entry = store.appendHistory(to, { roomId: roomId ?? null, envelope, text });
    return { entry, text, isFirst: !held.any };
  }

  /** Tells the devices of what is safely stored. False for a repeat. */
  function announce(envelope: Envelope, kept: Kept): boolean {
    if (kept === 'repeat') return false;
    if (kept === 'dropped') return true;
    const { to, msgId } = envelope;
    live.notify(to, kept.entry, kept.text);
    if (!isBetweenPeople(envelope)) return true;
    // A message counts once, however many devices have copies of it.
    if (msgId && kept.isFirst) bumpDelivered();
    wakePush(to, kept.entry);
    return true;
  }

  return {
    isBlockedBy,
    isUnwelcome,
    isOutsider,
    /**
     * A repeat is not new, nor is what was written to somebody gone. `payer` is the homeserver that brings it; without one
     * the sender pays for its room.
     */
    async deliverLocal(
      envelope: Envelope,
      byRoom = false,
      payer = payerOf(rules, envelope.from),
    ): Promise<{ isNew: boolean; gone?: GoneCode }> {
      if (envelope.roomId && (await isOutsider(envelope, byRoom))) return { isNew: false };
      const outcome = await store._together(() => {
        const gone = recipientGone(envelope.to);
        return gone ? { gone } : { kept: keep(envelope, byRoom) };
      }, payer.owner.slice(0, 2).join(' '));
      if (outcome.gone) return { isNew: false, gone: outcome.gone };
      if (typeof outcome.kept === 'object') intake.records.add(payer, outcome.kept.text.length);
      return { isNew: announce(envelope, outcome.kept) };
    },
  };
}

/** Whoever has written it, wherever he is. */
export const payerOf = ({ isLocal, domainOf }: Pick<Rules, 'isLocal' | 'domainOf'>, sender: string): Payer =>
  isLocal(sender) ? userPays(sender) : peerPays(domainOf(sender) ?? sender, sender);

/** Privacy lists come from clients and are stored as they were sent. */
export const includes = (list: unknown, userId: string | null): boolean =>
  Array.isArray(list) && list.includes(userId);
