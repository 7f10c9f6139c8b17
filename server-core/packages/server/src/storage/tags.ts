/** Which media ids may name a file, and which retention tags an uploader may set. */

const SAFE_ID_RE = /^[A-Za-z0-9_-]{1,128}$/;
/** Wider than a user id of this server: a peer's ids may have capitals and a port. */
export const USER_RE = /^[A-Za-z0-9._-]{1,64}:[A-Za-z0-9.-]{1,253}(?::\d{1,5})?$/;
const ROOM_RE = /^![A-Za-z0-9]{4,64}:[A-Za-z0-9.-]{1,253}$/;

export const DRIVE_DAYS_MAX = 7;

export interface MediaTags {
  /** The room of a group or channel attachment. */
  room?: string;
  /** Within how many days after upload the file must be on the drive fleet. */
  rdd?: number;
  /** The two users of a direct chat, sorted. */
  dm?: [string, string];
}

export const isSafeId = (id: unknown): id is string =>
  typeof id === 'string' && SAFE_ID_RE.test(id) && id !== '__proto__';

export function driveDaysOf(value: unknown): number | undefined {
  const days = Math.trunc(Number(value));
  return days >= 1 && days <= DRIVE_DAYS_MAX ? days : undefined;
}

/** Only the tags that pass are in the result. */
export function tagOf({ room, rdd, dm }: { room?: unknown; rdd?: unknown; dm?: unknown } = {}): MediaTags {
  const tags: MediaTags = {};
  if (typeof room === 'string' && ROOM_RE.test(room)) tags.room = room;

  const days = driveDaysOf(rdd) ?? (tags.room && DRIVE_DAYS_MAX);
  if (days) tags.rdd = days;

  if (!tags.room && Array.isArray(dm) && dm.length === 2) {
    const [a, b]: unknown[] = dm;
    const users = typeof a === 'string' && typeof b === 'string' && USER_RE.test(a) && USER_RE.test(b);
    if (users && a !== b) tags.dm = a < b ? [a, b] : [b, a];
  }
  return tags;
}
