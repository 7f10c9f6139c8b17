/**
 * Messages that were deleted for everyone. Copies may still wait here for a key or for the homeserver, or come by another
 * road: none of them may bring the message back.
 */
import { BoundedMap } from '@tarvesk/basics';
import { fieldsOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Delivery } from './types.ts';

/** What is on its way arrives within minutes; the homeserver keeps back what is sent later. */
const REMEMBERED = 10_000;

export interface DeletedMessages {
  /** Forgets what waits of the message, in both directions. False when nothing did. */
  forget(msgId: string): boolean;
  /** Whether the event would show a deleted message again. */
  brings(event: ClientEvent): boolean;
  /** From now on: tells which messages were deleted since. What was asked for before may still hold them. */
  watch(): (msgId: unknown) => boolean;
  /** A post that was moved out of the user's sight, and back. */
  restore(msgId: unknown): void;
}

const SHOWING: ReadonlySet<unknown> = new Set([
  'text',
  'attachment',
  'gift',
  'edit',
  'sync-sent',
  'sync-edit',
]);

/** Own copies name their message inside. */
const shownId = (event: ClientEvent): unknown =>
  ('inner' in event && fieldsOf(event.inner).msgId) || event.msgId;

export const deletedMessages = (c: Client): Pick<Delivery, 'deleted'> => {
  /** In the order of their deletion. */
  const ids = new BoundedMap<unknown, number>({ max: REMEMBERED });
  let count = 0;

  function forgetUnopened(msgId: string): boolean {
    // Opened already, but not stored by the host: a restart would open them again.
    for (const entry of c.epoch.opened) if (entry.env.msgId === msgId) c.epoch.opened.delete(entry);
    return c.delivery.dropWaiting(({ env }) => env.msgId === msgId);
  }

  return {
    deleted: {
      forget(msgId) {
        ids.set(msgId, ++count);
        for (const lost of c._lost.values()) lost.delete(msgId);
        const found = [forgetUnopened(msgId), c.net.outbox.forget(msgId), c.rooms.forgetOwed(msgId)];
        return found.includes(true);
      },
      brings: (event) => SHOWING.has(event.kind ?? 'text') && ids.has(shownId(event)),
      watch() {
        const before = count;
        return (msgId) => (ids.get(msgId) ?? 0) > before;
      },
      restore: (msgId) => void ids.delete(msgId),
    },
  };
};
