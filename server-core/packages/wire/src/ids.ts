/** The ids of users and rooms, as homeserver and client accept them from others. */

/** The longest user id. Room ids are shorter. */
export const LONGEST_ID = 64 + 1 + 253;
export const MAX_DEVICE_ID = 128;

/** User ids have only these letters. With a Cyrillic one, a stranger's name could look like a friend's. */
const USER = /^[a-z0-9_.-]{1,64}:[a-z0-9.-]{1,253}$/;
/**
 * Each half of a room id. Some characters are not allowed, since they separate the id from what may follow: a section,
 * a link's token, or the next id of a list.
 */
const PART = '[^\\s\\p{Cc}\\p{Cf}\\p{Cs}:|/~,]+';
const ROOM = new RegExp(`^!${PART}:${PART}$`, 'u');

export const isUserId = (value: unknown): value is string => typeof value === 'string' && USER.test(value);

/**
 * Makes a user id of what somebody has typed: phones begin it with a capital letter, and people write it like an e-mail
 * address.
 */
export function userIdOf(typed: string): string {
  const name = typed.trim().toLowerCase();
  return !name.includes(':') && name.split('@').length === 2 ? name.replace('@', ':') : name;
}

/** The name in a user id, without the domain. */
export const localOf = (userId: string): string => userId.split(':', 1)[0] ?? '';

/** The domain in the id of a user or room. A domain alone comes back as it is. */
export const homeOf = (name: string): string => name.slice(name.indexOf(':') + 1);

export const isRoomId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST_ID && ROOM.test(value);
