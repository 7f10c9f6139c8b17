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

/** What became of an envelope. To its sender, a dropped one looks delivered. */
type Kept = 'repeat' | 'dropped' | { entry: HistoryEntry; text: string; isFirst: boolean };

/**
 * How long an envelope with keys may be to reach a user who has blocked its sender. All keys of a device take half of
 * it.
 */
const KEY_NOTE_BYTES = 64 * 1024;

export function createLocalDelivery(
  { store, rules, intake, live, wakePush, bumpDelivered, mayPost, mayPostAway }: DeliveryOptions,
  { recipientGone }: Pick<Gone, 'recipientGone'>,
) {
  const isBlockedBy = (target: string, sender: string | null): boolean =>
    Boolean(sender) && sender !== target && includes(store.getPrivacy(target)?.blocked, sender);

  /**
   * Whether the envelope is dropped because the recipient has blocked the sender. A block doesn't count in a room that
   * both share, nor for short envelopes with keys, which show the recipient nothing. With `byRoom` the room's own
   * homeserver has brought the envelope.
   */
  const isUnwelcome = (envelope: Envelope, byRoom = false): boolean => {
    const { to, from, roomId, msgId, kind } = envelope;
    if (!isBlockedBy(to, from)) return false;
    if (kind === 'ek-share') return JSON.stringify(envelope).length > KEY_NOTE_BYTES;
    return !(roomId && (byRoom || mayPost(roomId, from, msgId, to) === true));
  };

  /**
   * Whether an envelope for a room on another homeserver comes from somebody who is not in that room. An envelope that
   * the room's own homeserver has brought (`byRoom`) is not questioned.
   */
  const isOutsider = async ({ to, from, roomId }: Envelope, byRoom = false): Promise<boolean> =>
    Boolean(roomId) &&
    !byRoom &&
    from !== to &&
    mayPost(String(roomId), from) === null &&
    (await mayPostAway?.(String(roomId), from, to)) === false;

  /** Decides whether the envelope is kept, and stores it. The recipient's devices are told later, by `announce`. */
  function keep(envelope: Envelope, byRoom: boolean): Kept {
    const { to, roomId, redeliver } = envelope;
    if (isUnwelcome(envelope, byRoom)) return 'dropped';
    noteWritten(store, envelope);
    const held = store.heldCopies(to, envelope);
    // A repetition is dropped, unless the recipient's device could not decrypt the message and has asked for it again.
    if (held.repeat && !redeliver) return 'repeat';
    // A late copy must not bring back a deleted message.
    if (held.purged) return 'dropped';
    const text = JSON.stringify(envelope);
    const entry = store.appendHistory(to, { roomId: roomId ?? null, envelope, text });
    return { entry, text, isFirst: !held.any };
  }

  /** Tells the recipient's devices of an envelope that is safely stored. Returns false for a repetition. */
  function announce(envelope: Envelope, kept: Kept): boolean {
    if (kept === 'repeat') return false;
    if (kept === 'dropped') return true;
    const { to, msgId } = envelope;
    live.notify(to, kept.entry, kept.text);
    if (!isBetweenPeople(envelope)) return true;
    // A message comes as one envelope for each device, but counts once in the statistics.
    if (msgId && kept.isFirst) bumpDelivered();
    wakePush(to, kept.entry);
    return true;
  }

  return {
    isBlockedBy,
    isUnwelcome,
    isOutsider,
    /**
     * Stores an envelope for a user of this homeserver, and tells the user's devices. The envelope counts against the
     * storage limit of `payer`: the sender, unless another homeserver brings it. `isNew` is false for a repetition, and
     * when the recipient is gone.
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

/** Against whose storage limit the messages of this sender count. */
export const payerOf = ({ isLocal, domainOf }: Pick<Rules, 'isLocal' | 'domainOf'>, sender: string): Payer =>
  isLocal(sender) ? userPays(sender) : peerPays(domainOf(sender) ?? sender, sender);

/**
 * Whether a list from a user's privacy settings names this user. Clients write these lists, so they may be anything.
 */
export const includes = (list: unknown, userId: string | null): boolean =>
  Array.isArray(list) && list.includes(userId);
