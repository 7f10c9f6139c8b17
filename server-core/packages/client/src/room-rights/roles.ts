/** Who a user is in a room. */
import { listed } from './listed.ts';
import type { MaybeRoom, MaybeUser } from './types.ts';

const RANKS = { owner: 3, admin: 2, moderator: 1, member: 0, subscriber: 0, none: -1, banned: -1 } as const;
export type Role = keyof typeof RANKS;

export function roleOf(room: MaybeRoom, user: MaybeUser): Role {
  if (!room || !user) return 'none';
  if (user === (room.owner || room.creator)) return 'owner';
  if (listed(room.admins, user)) return 'admin';
  if (listed(room.banned, user)) return 'banned';
  if (listed(room.moderators, user)) return 'moderator';
  if (listed(room.members, user)) return 'member';
  if (listed(room.subscribers, user)) return 'subscriber';
  return 'none';
}

export const rankOf = (room: MaybeRoom, user: MaybeUser): number => RANKS[roleOf(room, user)];

/** `isManager` and `isModerator` don't search the list of members, as a homeserver asks them for every reader of a large room. */
export const isManager = (room: MaybeRoom, user: MaybeUser): boolean =>
  Boolean(room && user) && (user === (room?.owner || room?.creator) || listed(room?.admins, user));

export const isModerator = (room: MaybeRoom, user: MaybeUser): boolean =>
  isManager(room, user) || (listed(room?.moderators, user) && !listed(room?.banned, user));

export const isEditor = (room: MaybeRoom, user: MaybeUser): boolean => listed(room?.editors, user);

export const canEditAny = (room: MaybeRoom, user: MaybeUser): boolean =>
  isManager(room, user) || isEditor(room, user);

/** Whether the user takes part in the room, in whatever role. */
export const takesPart = (room: MaybeRoom, user: MaybeUser): boolean =>
  !['none', 'banned'].includes(roleOf(room, user));
