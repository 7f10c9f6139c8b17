/**
 * Delivers an envelope to a user of this homeserver: it is stored, sent to connected devices, and wakes sleeping
 * phones.
 */

import type { Envelope, GoneCode } from '@tarvesk/wire';
import { type Payer, peerPays, userPays } from '../accounts/intake.ts';
import type { Rules } from '../rules.ts';
import type { HistoryEntry } from '../store/index.ts';
import type { Gone } from './gone.ts';
import { isBetweenPeople, noteWritten } from './service-envelope.ts';
import type { DeliveryOptions } from './types.ts';

/** What became of an envelope. A dropped one counts as delivered, so that its sender learns nothing. */
type Kept = 'repeat' | 'dropped' | { entry: HistoryEntry; text: string; isFirst: boolean };

/** The longest envelope with keys: all keys of a device take half of it. */
const KEY_NOTE_BYTES = 64 * 1024;

export function createLocalDelivery(
  { store, rules, intake, live, wakePush, bumpDelivered, mayPost, mayPostAway }: DeliveryOptions,
  { recipientGone }: Pick<Gone, 'recipientGone'>,
) {
  const isBlockedBy = (target: string, sender: string | null): boolean =>
    Boolean(sender) && sender !== target && includes(store.getPrivacy(target)?.blocked, sender);

  /**
   * Whether the recipient has blocked the sender. In a room that both share a block does not count: that the envelope is from the
   * room, only the room can say, and `byRoom` is set when its homeserver brings it. Keys for texts of the room come as envelopes
   * of their own. They show nothing, and are let through if they are short.
   */
  const isUnwelcome = (envelope: Envelope, byRoom = false): boolean => {
    const { to, from, roomId, msgId, kind } = envelope;
    if (!isBlockedBy(to, from)) return false;
    if (kind === 'ek-share') return JSON.stringify(envelope).length > KEY_NOTE_BYTES;
    return !(roomId && (byRoom || mayPost(roomId, from, msgId, to) === true));
  };

  /**
   * Whether the room of another homeserver says that the sender is not in it. The room itself is believed: what it brings may
   * only be late.
   */
  const isOutsider = async ({ to, from, roomId }: Envelope, byRoom = false): Promise<boolean> =>
    Boolean(roomId) &&
    !byRoom &&
    from !== to &&
    mayPost(String(roomId), from) === null &&
    (await mayPostAway?.(String(roomId), from, to)) === false;

  /** Decides about the envelope, and stores it. Nobody is told yet. */
  function keep(envelope: Envelope, byRoom: boolean): Kept {
    const { to, roomId, redeliver } = envelope;
    if (isUnwelcome(envelope, byRoom)) return 'dropped';
    noteWritten(store, envelope);
    const held = store.heldCopies(to, envelope);
    // The recipient's device could not decrypt the message, and has asked for it again.
    if (held.repeat && !redeliver) return 'repeat';
    // A late copy must not bring back a deleted message.
    if (held.purged) return 'dropped';
    const text = JSON.stringify(envelope);
    const entry = store.appendHistory(to, { roomId: roomId ?? null, envelope, text });
    return { entry, text, isFirst: !held.any };
  }

  /** Tells the recipient's devices once the message is safely stored. Returns false for a repetition. */
  function announce(envelope: Envelope, kept: Kept): boolean {
    if (kept === 'repeat') return false;
    if (kept === 'dropped') return true;
    const { to, msgId } = envelope;
    live.notify(to, kept.entry, kept.text);
    if (!isBetweenPeople(envelope)) return true;
    // A message has a copy for each device, and is counted once.
    if (msgId && kept.isFirst) bumpDelivered();
    wakePush(to, kept.entry);
    return true;
  }

  return {
    isBlockedBy,
    isUnwelcome,
    isOutsider,
    /**
     * `isNew` is false for a repetition, and when the recipient is gone. `payer` is in whose room the envelope counts: the
     * sender's, unless another homeserver brings it.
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

/** In whose room the messages of this sender count. */
export const payerOf = ({ isLocal, domainOf }: Pick<Rules, 'isLocal' | 'domainOf'>, sender: string): Payer =>
  isLocal(sender) ? userPays(sender) : peerPays(domainOf(sender) ?? sender, sender);

/** Privacy lists come from clients, and may be anything. */
export const includes = (list: unknown, userId: string | null): boolean =>
  Array.isArray(list) && list.includes(userId);
