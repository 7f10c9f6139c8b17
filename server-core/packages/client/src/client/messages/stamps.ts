/** When a message was written first: neither a repeated try nor an edit may move it in the chats of those who get only that. */
import { numberOr } from '@tarvesk/wire';
import { setNewest } from '../../util/newest.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import { excessOf } from '../state/excess.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { userAt } from './sessions.ts';
import type { Messages } from './types.ts';

/** Under which a message's pin, or its author's reaction, has times of its own. */
const markName = (target: unknown, emoji: unknown = 'pin'): string => `${emoji} ${target}`;

export interface Stamps {
  /** Now, when the message is new. */
  of(msgId: string): number;
  /** When the user wrote a message that another own device has sent. */
  noteWritten(msgId: string, at: number): void;
  /** Without a time now, but later than every edit of the message that this device knows of: the last one must win. */
  ofEdit(msgId: string, at?: number): number;
  /** The same for a pin, or with `emoji` for a reaction. */
  ofMark(target: string, emoji?: string): number;
  /** False: a later edit of the same message is known. Without an author it is the user's own. */
  noteEdit(msgId: string, at: number, author?: string): boolean;
  /** A pin or reaction to which its author has changed his mind since: a homeserver can repeat it, or turn the order round. */
  isTakenBack(event: ClientEvent, at: unknown, author: string): boolean;
}

/** What a host has waiting after a long time without a network, and what its user may still edit. */
const MAX = 1000;
/** Who keeps more has long shown the others: hosts compare the times of edits too. */
const MAX_EDITS = 1000;
export const stamps = (c: Client): Pick<Messages, 'stamps'> => {
  const known = (msgId: string, author = c.userId): number => c.editedAt.get(`${author}|${msgId}`) ?? 0;

  function noteEdit(msgId: string, at: number, author = c.userId): boolean {
    // A stamp from the future counts as now, when it comes and later: it would block everything after it. Own devices go on from it.
    const latest = author === c.userId ? Number.POSITIVE_INFINITY : c.nowMs();
    const time = Math.min(at, latest);
    if (time < Math.min(known(msgId, author), latest)) return false;
    const name = `${author}|${msgId}`;
    c.editedAt.delete(name);
    c.editedAt.set(name, time);
    if (c.editedAt.size > MAX_EDITS)
      for (const old of excessOf(c, c.editedAt.keys(), MAX_EDITS, userAt)) c.editedAt.delete(old);
    return true;
  }

  function ofEdit(msgId: string, at = Math.max(c.nowMs(), known(msgId) + 1)): number {
    noteEdit(msgId, at);
    return at;
  }

  return {
    stamps: {
      of(msgId) {
        const known = c.writtenAt.get(msgId);
        // This device's clock may have been ahead, and nobody there to tell.
        if (known !== undefined && known <= c.nowMs() + CLOCKS_MS) return known;
        const at = c.nowMs();
        // The next one stands below it.
        if (at === c.heardAt + 1) c.heardAt = at;
        setNewest(c.writtenAt, msgId, at, MAX);
        // The host repeats the message also after a crash.
        c.delivery.track({});
        return at;
      },
      noteWritten(msgId, at) {
        if (!msgId || at <= 0) return;
        setNewest(c.writtenAt, msgId, at, MAX);
        c.net.follow(at);
      },
      noteEdit,
      isTakenBack(event, at, author) {
        if (event.kind !== 'pin' && event.kind !== 'reaction') return false;
        const name = event.kind === 'pin' ? markName(event.target) : markName(event.target, event.emoji);
        return numberOr(at, 0) > 0 && !noteEdit(name, numberOr(at, 0), author);
      },
      ofEdit,
      ofMark: (target, emoji) => ofEdit(markName(target, emoji)),
    },
  };
};
