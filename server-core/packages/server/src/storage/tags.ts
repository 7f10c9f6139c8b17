/** Which media ids may name a file, and the chats that it was sent to. */
import { MAX_ID } from '@tarvesk/wire';
import { uploaderMark } from './foreign.ts';

const SAFE_ID_RE = /^[A-Za-z0-9_-]{1,128}$/;
/** Wider than a user id of this server: a peer's ids may have capitals and a port. */
export const USER_RE = /^[A-Za-z0-9._-]{1,64}:[A-Za-z0-9.-]{1,253}(?::\d{1,5})?$/;
const ROOM_RE = /^![A-Za-z0-9]{4,64}:[A-Za-z0-9.-]{1,253}$/;

export const DRIVE_DAYS_MAX = 7;

/** A chat that a file was sent to: it goes with the last of them. */
export interface Sending {
  /** The room of a group or channel attachment. */
  room?: string | undefined;
  /** The two users of a direct chat, sorted. */
  dm?: [string, string] | undefined;
  /** Stands for a user, who has it in his Favourites. */
  own?: string | undefined;
  /** The message that names the file there. Older releases have noted none. */
  msg?: string | undefined;
}

export interface MediaTags extends Sending {
  /** Within how many days after upload the file must be on the drive fleet. */
  rdd?: number;
}

/** What stands for a chat wherever files are looked for by theirs. */
export const chatOf = ({ room, dm, own }: Sending): string => room ?? dm?.join(' ') ?? own ?? '';

/** A direct chat as one of its people names it: by the other person, who is himself in Favourites. */
export const chatNamed = (user: string, peer = user): string =>
  user === peer ? uploaderMark(user) : [user, peer].sort().join(' ');

export const isSafeId = (id: unknown): id is string =>
  typeof id === 'string' && SAFE_ID_RE.test(id) && id !== '__proto__';

export function driveDaysOf(value: unknown): number | undefined {
  const days = Math.trunc(Number(value));
  return days >= 1 && days <= DRIVE_DAYS_MAX ? days : undefined;
}

/** Tags as somebody has told them. */
export type Told = { readonly [Name in keyof MediaTags]?: unknown };

/** Only the tags that pass are in the result. */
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
