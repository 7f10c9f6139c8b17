/**
 * Messages that were deleted for everyone. Copies may still wait here for a key or for the homeserver, or come by another
 * road: none of them may bring the message back.
 */
import { BoundedMap } from '@tarvesk/basics';
import { type Fields, fieldsOf, homeOf, nonEmpty } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Delivery } from './types.ts';

/** What is on its way arrives within minutes; the homeserver keeps back what is sent later. */
const REMEMBERED = 10_000;

/** Where a message was deleted. Senders choose the ids: under the same one another chat may have a message of its own. */
export interface Place {
  readonly roomId?: string | null | undefined;
  /** The other side of a direct chat, or only its homeserver. Older homeservers of one's own name neither. */
  readonly peer?: string | null | undefined;
}

export interface DeletedMessages {
  /** Forgets what waits of the message, in both directions. False when nothing did. */
  forget(msgId: string, place: Place): boolean;
  /** Whether the event would show a deleted message again. */
  brings(event: ClientEvent): boolean;
  /** From now on: tells which of the room's posts were deleted since. What was asked for before may still hold them. */
  watch(roomId: string): (msgId: unknown) => boolean;
  /** A post that was moved out of the user's sight, and back. */
  restore(msgId: unknown, roomId: string): void;
}

const SHOWING: ReadonlySet<unknown> = new Set([
  'text',
  'attachment',
  'gift',
  'edit',
  'sync-sent',
  'sync-edit',
]);

/** Own copies name their message and its chat inside. */
export const shownId = (event: ClientEvent): unknown =>
  ('inner' in event && fieldsOf(event.inner).msgId) || event.msgId;
const peerOf = (event: ClientEvent): string | null =>
  nonEmpty('peer' in event && event.peer) ?? nonEmpty(event.from);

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
      forget(msgId, { roomId, peer }) {
        const name = roomId || peer || '';
        ids.set(entry(msgId, name), ++count);
        const isThere = (place: Place): boolean => namesOf(place).includes(name);
        const isGone = (env: Fields): boolean => {
          const { from, to, sp, selfsync } = env;
          const other = from === c.userId || !from ? (sp ?? (selfsync ? null : to)) : from;
          // Own copies of older devices don't name their room.
          const isUnnamed = Boolean(selfsync) && !sp && !env.roomId;
          return isUnnamed || isThere({ roomId: nonEmpty(env.roomId), peer: nonEmpty(other) });
        };
        for (const [sender, lost] of c._lost) if (isThere({ peer: sender })) lost.delete(msgId);
        c.unhandled = c.unhandled.filter((event) => !c.delivery.deleted.brings(event));
        const found = [
          c.delivery.dropWaiting(({ env }) => env.msgId === msgId && isGone({ ...env })),
          c.net.outbox.forget(msgId, isGone),
          Boolean(roomId) && c.rooms.forgetOwed(msgId),
        ];
        return found.includes(true);
      },
      brings: (event) =>
        SHOWING.has(event.kind ?? 'text') &&
        namesOf({ roomId: event.roomId, peer: peerOf(event) }).some((name) =>
          ids.has(entry(shownId(event), name)),
        ),
      watch(roomId) {
        const before = count;
        return (msgId) => (ids.get(entry(msgId, roomId)) ?? 0) > before;
      },
      restore: (msgId, roomId) => void ids.delete(entry(msgId, roomId)),
    },
  };
};
