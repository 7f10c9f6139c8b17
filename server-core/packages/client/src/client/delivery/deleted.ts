/**
 * Messages that were deleted for everyone. Other copies may still wait here, or be on their way: none of them may show the
 * message again.
 */
import { BoundedMap } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Delivery } from './types.ts';
import { forgetWaiting, isShowing, type Place, placeOf, shownId } from './waiting.ts';

/**
 * How many deletions are remembered: more than the last minutes can hold. Copies that were on their way have arrived by then.
 */
const REMEMBERED = 10_000;

export interface DeletedMessages {
  /** Notes deleted messages, and drops every copy that waits here, whether it was to be shown or to be sent. */
  add(msgIds: readonly string[], place: Place): void;
  /** Whether the event would show a deleted message again. */
  brings(event: ClientEvent): boolean;
  /**
   * Gives a function that tells which posts of the room were deleted since this call: a page that was asked for earlier still
   * holds them.
   */
  watch(roomId: string): (msgId: unknown) => boolean;
  /** Forgets the deletion of a post. It may have been moved to a section that the user can't see, and back. */
  restore(msgId: unknown, roomId: string): void;
}

const entry = (msgId: unknown, chat: string): string => `${chat} ${msgId}`;
/** The names under which a deletion may be noted: the room or the peer, only the peer's homeserver, or nothing. */
const namesOf = ({ roomId, peer }: Place): string[] =>
  roomId ? [roomId] : ['', ...(peer ? [peer, homeOf(peer)] : [])];

export const deletedMessages = (c: Client): Pick<Delivery, 'deleted'> => {
  /** The deleted messages, in the order of their deletion. */
  const ids = new BoundedMap<string, number>({ max: REMEMBERED });
  let count = 0;

  return {
    deleted: {
      add(msgIds, { roomId, peer }) {
        const name = roomId || peer || '';
        for (const msgId of msgIds) ids.set(entry(msgId, name), ++count);
        // Older devices don't say in which chat their own copies stand, so the message's id is enough there.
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
