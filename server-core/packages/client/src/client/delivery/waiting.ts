/**
 * Messages wait in several lists: for a key, for the homeserver, for a member who can't be reached, for the host. Deleting a
 * message or a chat goes through all of them here, so a new list needs a line in this file.
 */
import { type Fields, fieldsOf, nonEmpty } from '@tarvesk/wire';
import { subjectOf } from '../net/outbox.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PendingEnvelope } from '../types/state.ts';

/** The chat in which a message stands. Senders choose the ids, so another chat may have a message with the same one. */
export interface Place {
  readonly roomId?: string | null | undefined;
  /** The other side of a direct chat, or only its homeserver. Older homeservers name neither when the user himself deletes. */
  readonly peer?: string | null | undefined;
}

export interface Waiting extends Place {
  /** Feed position; 0 for what has none. */
  readonly seq: number;
  /** When the message was written or stored. Infinite when that is unknown. */
  readonly at: number;
}

const UNDATED = { seq: 0, at: Number.POSITIVE_INFINITY };

/** Kinds of events that put a message into a chat, or change it. */
export const SHOWING: ReadonlySet<unknown> = new Set([
  'text',
  'attachment',
  'gift',
  'edit',
  'sync-sent',
  'sync-edit',
]);

/** Whether the event shows a message, and doesn't only delete or concern one. */
export const isShowing = ({ kind = 'text' }: ClientEvent): boolean => SHOWING.has(kind);

/** The id of the message that the event shows. Copies by own devices have it inside. */
export const shownId = (event: ClientEvent): unknown =>
  ('inner' in event && fieldsOf(event.inner).msgId) || event.msgId;

const placeIn = (roomId: unknown, peer: unknown): Place =>
  roomId ? { roomId: nonEmpty(roomId) } : { peer: nonEmpty(peer) };

export const placeOf = (event: ClientEvent): Place =>
  placeIn(event.roomId, nonEmpty('peer' in event && event.peer) ?? event.from);

/** The chat to which an envelope belongs. Copies by older devices of the user don't say it. */
function addressOf(c: Client, { roomId, from, to, sp, selfsync }: Fields): Place {
  const isOwn = !from || from === c.userId;
  return placeIn(roomId, isOwn ? (sp ?? (selfsync ? null : to)) : from);
}

/** Drops the waiting messages for which `isMeant` is true; with `msgIds`, only those with these ids. */
export function forgetWaiting(
  c: Client,
  isMeant: (item: Waiting) => boolean,
  msgIds?: readonly string[],
): void {
  const named = msgIds && new Set<unknown>(msgIds);
  const isNamed = (msgId: unknown): boolean => !named || named.has(msgId);
  // Envelopes with keys stay, since they open messages of other chats, too.
  const isUnopened = ({ env, seq, srvAt }: Pick<PendingEnvelope, 'env' | 'seq' | 'srvAt'>): boolean =>
    env.kind !== 'ek-share' &&
    isNamed(env.msgId) &&
    isMeant({ ...addressOf(c, { ...env }), seq, at: srvAt || UNDATED.at });

  for (const entry of c.epoch.waiting) if (isUnopened(entry)) c.epoch.waiting.take(entry);
  // Opened messages that the host has not stored are dropped as well: a restart would open them again.
  for (const entry of c.epoch.opened) if (isUnopened(entry)) c.epoch.opened.delete(entry);
  for (const entry of c.delivery.undecrypted.values()) if (isUnopened(entry)) c.delivery.passOver(entry);
  for (const [peer, ids] of c._lost) {
    if (isMeant({ peer, ...UNDATED })) for (const msgId of msgIds ?? ids.keys()) ids.delete(msgId);
    if (ids.size === 0) c._lost.delete(peer);
  }
  c.unsent = c.unsent.filter((request) => {
    // Settings stay, such as the name that the user gives a contact. Drafts go, since they belong to the chat.
    if (request.setting && !request.about?.startsWith('draft|')) return true;
    const msgId = subjectOf(request);
    // Clocks differ, so a text that was written just before its chat was erased is sent rather than lost.
    const at = (request.at ?? UNDATED.at) + CLOCKS_MS;
    return !msgId || !isNamed(msgId) || !isMeant({ ...addressOf(c, fieldsOf(request.body)), seq: 0, at });
  });
  c.owed = c.owed.filter(({ roomId, inner }) => !isNamed(inner.msgId) || !isMeant({ roomId, ...UNDATED }));
  c.unhandled = c.unhandled.filter((event) => {
    const { seq = 0, at } = event;
    if (!isShowing(event) || !isNamed(shownId(event))) return true;
    return !isMeant({ ...placeOf(event), seq, at: at ?? UNDATED.at });
  });
  c.delivery.track({});
}
