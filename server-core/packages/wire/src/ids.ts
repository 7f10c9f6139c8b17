/** Names of users and rooms, as both sides accept them from others. */

/** The longest of a user; names of rooms are shorter. */
export const LONGEST_ID = 64 + 1 + 253;

/**
 * Devices, sections, links and lists are written behind an id with these signs, so none may stand inside one. Nor may signs that
 * nobody sees: they turn the order round in which a name is read, or make two names look alike.
 */
const PART = '[^\\s\\p{Cc}\\p{Cf}\\p{Cs}:|/~,]+';
const USER = new RegExp(`^(?!!)${PART}:${PART}$`, 'u');
const ROOM = new RegExp(`^!${PART}:${PART}$`, 'u');

const isShort = (value: unknown): value is string => typeof value === 'string' && value.length <= LONGEST_ID;

/** Users of other servers too, whose names may have a form that is not given out here. */
export const isUserId = (value: unknown): value is string => isShort(value) && USER.test(value);

/** The name that somebody has typed: phones begin it with a capital letter, and people write it like an e-mail's as well. */
export function userIdOf(typed: string): string {
  const name = typed.trim().toLowerCase();
  return !name.includes(':') && name.split('@').length === 2 ? name.replace('@', ':') : name;
}

/** The domain of a user's or a room's homeserver, which may be named by that alone. */
export const homeOf = (name: string): string => name.slice(name.indexOf(':') + 1);

export const isRoomId = (value: unknown): value is string => isShort(value) && ROOM.test(value);
