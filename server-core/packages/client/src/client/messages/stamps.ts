/** Remembers when each message was first written: a repeated try or an edit must not move it to another place in the chat. */
import { numberOr } from '@tarvesk/wire';
import { setNewest } from '../../util/newest.ts';
import { CLOCKS_MS } from '../net/server-clock.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Messages } from './types.ts';

/** The name under which the time of a pin or reaction is kept. */
const markName = (target: unknown, emoji: unknown = 'pin'): string => `${emoji} ${target}`;

export interface Stamps {
  /** When the message was written. The first call for an id notes the time. */
  of(msgId: string): number;
  /** Notes when the user wrote a message that another own device has sent. */
  noteWritten(msgId: string, at: number): void;
  /** The time of an edit: `at`, or now. It is later than that of every edit known here, since the last one must win. */
  ofEdit(msgId: string, at?: number): number;
  /** The time of a pin, or with `emoji` of a reaction. It is later than that of every earlier change of the same one. */
  ofMark(target: string, emoji?: string): number;
  /** Notes when a message was edited, without `author` by the user. False: a later edit is known. */
  noteEdit(msgId: string, at: number, author?: string): boolean;
  /** Whether the author has changed the pin or reaction since. The homeserver may bring an old one late, or twice. */
  isTakenBack(event: ClientEvent, at: unknown, author: string): boolean;
}

/** So many messages keep their time. Hosts repeat those that waited for a network, and users edit their last ones. */
const MAX = 1000;
/** Edits whose time is remembered. Hosts compare the times of older ones themselves. */
const MAX_EDITS = 1000;
export const stamps = (c: Client): Pick<Messages, 'stamps'> => {
  const known = (msgId: string, author = c.userId): number => c.editedAt.get(`${author}|${msgId}`) ?? 0;

  function noteEdit(msgId: string, at: number, author = c.userId): boolean {
    // Somebody else's edit that bears a time in the future counts as made now. Else later edits would be refused until
    // then.
    const latest = author === c.userId ? Number.POSITIVE_INFINITY : c.nowMs();
    const time = Math.min(at, latest);
    if (time < Math.min(known(msgId, author), latest)) return false;
    setNewest(c.editedAt, `${author}|${msgId}`, time, MAX_EDITS);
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
        // A time far ahead comes from a wrong clock, while there was no network to correct it. The message gets a new one.
        if (known !== undefined && known <= c.nowMs() + CLOCKS_MS) return known;
        const at = c.nowMs();
        // The next message gets a later time, and stands below this one.
        c.net.follow(at);
        setNewest(c.writtenAt, msgId, at, MAX);
        // The time is saved, since the host repeats the message also after a crash.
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
