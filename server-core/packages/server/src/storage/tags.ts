/** Which ids a file may have, and how its chats are named. */
import { MAX_ID } from '@tarvesk/wire';
import { uploaderMark } from './foreign.ts';

const SAFE_ID_RE = /^[A-Za-z0-9_-]{1,128}$/;
/** User ids of other homeservers may have capital letters and a port. */
export const USER_RE = /^[A-Za-z0-9._-]{1,64}:[A-Za-z0-9.-]{1,253}(?::\d{1,5})?$/;
const ROOM_RE = /^![A-Za-z0-9]{4,64}:[A-Za-z0-9.-]{1,253}$/;

export const DRIVE_DAYS_MAX = 7;

/** A chat to which a file was sent. The file is deleted with its last chat. */
export interface Sending {
  /** The group or channel. */
  room?: string | undefined;
  /** The two people of a direct chat, sorted. */
  dm?: [string, string] | undefined;
  /** Set for a file in Favourites: the mark of the user. */
  own?: string | undefined;
  /** The id of the message that names the file. Older releases have noted none. */
  msg?: string | undefined;
}

export interface MediaTags extends Sending {
  /** After how many days the file must be on the distributed drive. */
  rdd?: number;
}

/** The name of the chat in the index of files. */
export const chatOf = ({ room, dm, own }: Sending): string => room ?? dm?.join(' ') ?? own ?? '';

/** The name of the user's direct chat with `peer`. Without a peer it is the user's Favourites. */
export const chatNamed = (user: string, peer = user): string =>
  user === peer ? uploaderMark(user) : [user, peer].sort().join(' ');

export const isSafeId = (id: unknown): id is string =>
  typeof id === 'string' && SAFE_ID_RE.test(id) && id !== '__proto__';

export function driveDaysOf(value: unknown): number | undefined {
  const days = Math.trunc(Number(value));
  return days >= 1 && days <= DRIVE_DAYS_MAX ? days : undefined;
}

/** The chat and drive days of a file, as a client or another homeserver states them. */
export type Told = { readonly [Name in keyof MediaTags]?: unknown };

/** Checks what was stated about a file's chats, and leaves out what is invalid. */
export function tagOf({ room, rdd, dm, own, msg }: Told = {}): MediaTags {
  const tags: MediaTags = {};
  if (typeof room === 'string' && ROOM_RE.test(room)) tags.room = room;

  const days = driveDaysOf(rdd) ?? (tags.room && DRIVE_DAYS_MAX);
  if (days) tags.rdd = days;

  if (!tags.room && Array.isArray(dm) && dm.length === 2) {
    const [a, b]: unknown[] = dm;
    const users = typeof a === 'string' && typeof b === 'string' && USER_RE.test(a) && USER_RE.test(b);
    if (users && a !== b) tags.dm = a < b ? [a, b] : [b, a];
  }
  if (!chatOf(tags) && typeof own === 'string') tags.own = own;
  if (chatOf(tags) && typeof msg === 'string' && msg && msg.length <= MAX_ID) tags.msg = msg;
  return tags;
}
