/** Entering and leaving a room. */
import { AppError } from '@tarvesk/basics';
import { withEntry } from './maps.ts';
import { canActOn, canManage, isParticipant } from './roles.ts';
import type { RoomRecord } from './types.ts';

/** The most members of a group that encrypts for each of them. Operators change it without a restart. */
export const oldGroupMax = (): number => Number(process.env.TARVESK_OLD_GROUP_MAX) || 1000;

/** Whether the group is full for this user. A member always has his place. */
export const roomFull = (room: RoomRecord, user: string): boolean =>
  room.type === 'group' && !room.gk && room.members.length >= oldGroupMax() && !room.members.includes(user);

export const without = (list: readonly string[] | undefined, user: string): string[] =>
  (list ?? []).filter((other) => other !== user);

/** Adds the user to the members, or to a channel's readers. Callers check bans, the cap and the join token. */
export function addParticipant(room: RoomRecord, user: string): RoomRecord {
  const list = room.type === 'group' ? 'members' : 'subscribers';
  const alreadyReads = room.type === 'channel' && room.admins.includes(user);
  if (!alreadyReads && !room[list].includes(user)) room[list] = [...room[list], user];
  return room;
}

/** Takes the user off the lists of participants. Other entries about him stay, such as exceptions from his rights. */
export function removeParticipant(room: RoomRecord, user: string): RoomRecord {
  if (room.gkJoin) room.gkJoin = withEntry(room.gkJoin, user, undefined);
  // The key has to change, so that somebody who has left can't read later posts.
  if (room.gk && isParticipant(room, user)) room.keyStale = true;
  room.members = without(room.members, user);
  room.subscribers = without(room.subscribers, user);
  room.admins = without(room.admins, user);
  room.moderators = without(room.moderators, user);
  room.editors = without(room.editors, user);
  if (room.tags) room.tags = withEntry(room.tags, user, undefined);
  return room;
}

export function kick(room: RoomRecord, actor: string, target: string): RoomRecord {
  if (!canActOn(room, actor, target)) throw new AppError('Недостаточно прав, чтобы удалить этого участника');
  return removeParticipant(room, target);
}

/** Bans a user, even one who was never in the room. */
export function ban(room: RoomRecord, actor: string, target: string): RoomRecord {
  if (!canActOn(room, actor, target)) {
    throw new AppError('Недостаточно прав, чтобы забанить этого участника');
  }
  removeParticipant(room, target);
  room.banned = [...without(room.banned, target), target];
  return room;
}

export function unban(room: RoomRecord, actor: string, target: string): RoomRecord {
  if (!canManage(room, actor)) throw new AppError('Разбанить может владелец или админ');
  room.banned = without(room.banned, target);
  return room;
}

export function setReadOnly(room: RoomRecord, actor: string, value: unknown): RoomRecord {
  if (!canManage(room, actor)) throw new AppError('Менять режим может владелец или админ');
  room.readOnly = Boolean(value);
  return room;
}
