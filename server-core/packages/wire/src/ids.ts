/** Names of users, rooms and devices, as both sides accept them from others. */

/** The longest of a user; names of rooms are shorter. */
export const LONGEST_ID = 64 + 1 + 253;
export const MAX_DEVICE_ID = 128;

/** No other signs: a homeserver could show a stranger under a name that looks like a friend's. */
const USER = /^[a-z0-9_.-]{1,64}:[a-z0-9.-]{1,253}$/;
/** Sections, links and lists are written behind a room's id with these signs. */
const PART = '[^\\s\\p{Cc}\\p{Cf}\\p{Cs}:|/~,]+';
const ROOM = new RegExp(`^!${PART}:${PART}$`, 'u');

export const isUserId = (value: unknown): value is string => typeof value === 'string' && USER.test(value);

/** The name that somebody has typed: phones begin it with a capital letter, and people write it like an e-mail's as well. */
export function userIdOf(typed: string): string {
  const name = typed.trim().toLowerCase();
  return !name.includes(':') && name.split('@').length === 2 ? name.replace('@', ':') : name;
}

/** A user's name on his homeserver. */
export const localOf = (userId: string): string => userId.split(':', 1)[0] ?? '';

/** The domain of a user's or a room's homeserver, which may be named by that alone. */
export const homeOf = (name: string): string => name.slice(name.indexOf(':') + 1);

export const isRoomId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST_ID && ROOM.test(value);
