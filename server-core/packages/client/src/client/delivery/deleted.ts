/**
 * Messages that were deleted for everyone. Copies may still wait here for a key or for the homeserver, or come by another
 * road: none of them may bring the message back.
 */
import { BoundedMap } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Delivery } from './types.ts';
import { forgetWaiting, isShowing, type Place, placeOf, shownId } from './waiting.ts';

/** What is on its way arrives within minutes; the homeserver keeps back what is sent later. */
const REMEMBERED = 10_000;

export interface DeletedMessages {
  /** Forgets what waits of the messages, in both directions. */
  forget(msgIds: readonly string[], place: Place): void;
  /** Whether the event would show a deleted message again. */
  brings(event: ClientEvent): boolean;
  /** From now on: tells which of the room's posts were deleted since. What was asked for before may still hold them. */
  watch(roomId: string): (msgId: unknown) => boolean;
  /** A post that was moved out of the user's sight, and back. */
  restore(msgId: unknown, roomId: string): void;
}

const entry = (msgId: unknown, chat: string): string => `${chat} ${msgId}`;
/** Every name under which a deletion there may stand. */
const namesOf = ({ roomId, peer }: Place): string[] =>
  roomId ? [roomId] : ['', ...(peer ? [peer, homeOf(peer)] : [])];

export const deletedMessages = (c: Client): Pick<Delivery, 'deleted'> => {
  /** In the order of their deletion. */
  const ids = new BoundedMap<string, number>({ max: REMEMBERED });
  let count = 0;

  return {
    deleted: {
      forget(msgIds, { roomId, peer }) {
        const name = roomId || peer || '';
        for (const msgId of msgIds) ids.set(entry(msgId, name), ++count);
        // Own copies of older devices name no place.
        const isThere = (place: Place): boolean =>
          (!place.roomId && !place.peer) || namesOf(place).includes(name);
        forgetWaiting(c, isThere, msgIds);
      },
      brings: (event) =>
        count > 0 &&
        isShowing(event) &&
        namesOf(placeOf(event)).some((name) => ids.has(entry(shownId(event), name))),
      watch(roomId) {
        const before = count;
        return (msgId) => (ids.get(entry(msgId, roomId)) ?? 0) > before;
      },
      restore: (msgId, roomId) => void ids.delete(entry(msgId, roomId)),
    },
  };
};
