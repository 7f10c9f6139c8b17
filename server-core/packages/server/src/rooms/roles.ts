/** Who stands where in a room: owner 3, admin 2, moderator 1, everybody else 0. */
import type { RoomRecord } from './types.ts';

export const isOwner = (room: RoomRecord, user: string): boolean => room.owner === user;

export function rank(room: RoomRecord, user: string): number {
  if (isOwner(room, user)) return 3;
  if (room.admins.includes(user)) return 2;
  return room.moderators?.includes(user) ? 1 : 0;
}

export const canManage = (room: RoomRecord, user: string): boolean => rank(room, user) >= 2;

export const canModerate = (room: RoomRecord, user: string): boolean => rank(room, user) >= 1;

/** Any journal post, without a time window. */
export const canEditAny = (room: RoomRecord, user: string): boolean =>
  canManage(room, user) || Boolean(room.editors?.includes(user));

export const isBanned = (room: RoomRecord, user: string): boolean => Boolean(room.banned?.includes(user));

export const isParticipant = (room: RoomRecord, user: string): boolean =>
  room.members.includes(user) || room.subscribers.includes(user) || room.admins.includes(user);

/** An owner who left the lists is still the owner and keeps taking part. */
export const takesPart = (room: RoomRecord, user: string): boolean =>
  isOwner(room, user) || isParticipant(room, user);

function distinct(...lists: readonly (readonly string[])[]): string[] {
  const users = new Set<string>();
  for (const list of lists) for (const user of list) if (user) users.add(user);
  return [...users];
}

/** Everybody who hears of the room, each once. */
export const participantsOf = (room: RoomRecord): string[] =>
  distinct([room.owner], room.admins, room.subscribers, room.members);

export const recipientsOf = (room: RoomRecord, sender: string): string[] =>
  distinct(room.members, room.subscribers, room.admins).filter((user) => user !== sender);

/** Kicking and banning: only downwards, never the owner or oneself. */
export const canActOn = (room: RoomRecord, actor: string, target: string): boolean =>
  !isOwner(room, target) &&
  actor !== target &&
  canModerate(room, actor) &&
  rank(room, actor) > rank(room, target);
