/** Giving and taking roles, and handing the room over. */
import { AppError } from '@tarvesk/basics';
import { withEntry } from './maps.ts';
import { without } from './membership.ts';
import { canManage, isBanned, isOwner, isParticipant } from './roles.ts';
import type { RoomRecord } from './types.ts';

/** Role "member" makes somebody a plain participant, in a channel too. */
export function setRole(room: RoomRecord, actor: string, target: string, role: unknown): RoomRecord {
  if (!canManage(room, actor)) throw new AppError('Недостаточно прав для управления ролями');
  if (isOwner(room, target)) throw new AppError('Нельзя менять роль владельца');
  if (target === actor) throw new AppError('Свою роль менять нельзя');
  if (!isOwner(room, actor) && room.admins.includes(target)) {
    throw new AppError('Роль другого админа может менять только владелец');
  }
  if (!isParticipant(room, target)) throw new AppError('Пользователь не состоит в комнате');
  if (role !== 'admin' && role !== 'moderator' && role !== 'member') throw new AppError('Неизвестная роль');

  room.admins = without(room.admins, target);
  room.moderators = without(room.moderators, target);
  if (role === 'admin') room.admins = [...room.admins, target];
  if (role === 'moderator') room.moderators.push(target);
  return room;
}

export function transferOwner(room: RoomRecord, actor: string, newOwner: unknown, now: number): RoomRecord {
  if (!isOwner(room, actor)) throw new AppError('Передать права может только владелец');
  if (typeof newOwner !== 'string' || !newOwner) throw new AppError('Не указан новый владелец');
  if (newOwner === actor) throw new AppError('Вы уже владелец');
  if (isBanned(room, newOwner)) throw new AppError('Пользователь забанен — сначала разбаньте его');
  if (!isParticipant(room, newOwner)) {
    throw new AppError(`Новый владелец должен состоять в ${room.type === 'channel' ? 'канале' : 'группе'}`);
  }

  room.owner = newOwner;
  room.admins = without(without(room.admins, newOwner), actor);
  room.moderators = without(without(room.moderators, newOwner), actor);
  room.members = [...new Set([...room.members, actor, newOwner])];
  room.subscribers = without(room.subscribers, newOwner);
  room.permExceptions = withEntry(room.permExceptions, newOwner, undefined);
  if (room.type === 'channel') {
    room.members = without(room.members, actor);
    room.subscribers = [...without(room.subscribers, actor), actor];
  }
  room.transferredAt = now;
  room.prevOwner = actor;
  return room;
}
