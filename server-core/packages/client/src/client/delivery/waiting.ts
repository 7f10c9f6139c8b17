/**
 * All that waits here: for its key, for the homeserver, for a member who can't be reached, for the host. Whatever deletes a
 * message or a chat takes it out of each list by this one function, so a new list needs a line in it.
 */
import { type Fields, fieldsOf, nonEmpty } from '@tarvesk/wire';
import { subjectOf } from '../net/outbox.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PendingEnvelope } from '../types/state.ts';

/** Where a message stands. Senders choose the ids: under the same one another chat may have a message of its own. */
export interface Place {
  readonly roomId?: string | null | undefined;
  /** The other side of a direct chat, or only its homeserver. Older homeservers of one's own name neither. */
  readonly peer?: string | null | undefined;
}

export interface Waiting extends Place {
  /** Feed position, 0: it has none. */
  readonly seq: number;
  /** Infinite where nobody knows. */
  readonly at: number;
}

const UNDATED = { seq: 0, at: Number.POSITIVE_INFINITY };

/** What puts a message into a chat, or changes it. */
export const SHOWING: ReadonlySet<unknown> = new Set([
  'text',
  'attachment',
  'gift',
  'edit',
  'sync-sent',
  'sync-edit',
]);

/** Not what deletes one, or tells of it. */
export const isShowing = ({ kind = 'text' }: ClientEvent): boolean => SHOWING.has(kind);

/** Own copies name their message and its chat inside. */
export const shownId = (event: ClientEvent): unknown =>
  ('inner' in event && fieldsOf(event.inner).msgId) || event.msgId;

const placeIn = (roomId: unknown, peer: unknown): Place =>
  roomId ? { roomId: nonEmpty(roomId) } : { peer: nonEmpty(peer) };

export const placeOf = (event: ClientEvent): Place =>
  placeIn(event.roomId, nonEmpty('peer' in event && event.peer) ?? event.from);

/** Older devices name no place of their own copies. */
function addressOf(c: Client, { roomId, from, to, sp, selfsync }: Fields): Place {
  const isOwn = !from || from === c.userId;
  return placeIn(roomId, isOwn ? (sp ?? (selfsync ? null : to)) : from);
}

/** All that is meant, or of it only messages with these ids. */
export function forgetWaiting(
  c: Client,
  isMeant: (item: Waiting) => boolean,
  msgIds?: readonly string[],
): void {
  const named = msgIds && new Set<unknown>(msgIds);
  const isNamed = (msgId: unknown): boolean => !named || named.has(msgId);
  // A key opens other messages, too.
  const isUnopened = ({ env, seq, srvAt }: Pick<PendingEnvelope, 'env' | 'seq' | 'srvAt'>): boolean =>
    env.kind !== 'ek-share' &&
    isNamed(env.msgId) &&
    isMeant({ ...addressOf(c, { ...env }), seq, at: srvAt || UNDATED.at });

  for (const entry of c.epoch.waiting) if (isUnopened(entry)) c.epoch.waiting.take(entry);
  // The host may not have stored it yet: a restart would open it again.
  for (const entry of c.epoch.opened) if (isUnopened(entry)) c.epoch.opened.delete(entry);
  for (const entry of c.delivery.undecrypted.values()) if (isUnopened(entry)) c.delivery.passOver(entry);
  for (const [peer, ids] of c._lost) {
    if (isMeant({ peer, ...UNDATED })) for (const msgId of msgIds ?? ids.keys()) ids.delete(msgId);
    if (ids.size === 0) c._lost.delete(peer);
  }
  c.unsent = c.unsent.filter((request) => {
    // How the user calls a contact is no part of their chat, as a draft is.
    if (request.setting && !request.about?.startsWith('draft|')) return true;
    const msgId = subjectOf(request);
    // What was written close to the erasing of its chat is rather sent than lost.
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
