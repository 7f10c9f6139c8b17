/** What participants may do: the room's rights, a user's exceptions from them, and who posts and pins. */
import { ALL_PERMS, participantPerms } from '@tarvesk/client/room-rights';
import { canManage, isBanned, takesPart } from './roles.ts';
import type { PermKey, Perms, RoomRecord } from './types.ts';

export const effectivePerms = (room: RoomRecord, user: string): Perms =>
  canManage(room, user) ? { ...ALL_PERMS } : participantPerms(room, user);

export const memberCan = (room: RoomRecord, user: string, key: PermKey): boolean =>
  effectivePerms(room, user)[key];

const POST_REFUSALS = {
  channel: 'В этом канале пишут только владелец и админы',
  banned: 'Вы забанены в этой группе',
  readonly: 'Группа в режиме «только чтение»: пишут владелец и админы',
  'not-member': 'Вы не участник этой группы',
  'no-send': 'В этой группе вам запрещено отправлять сообщения',
} as const;

export interface PostRefusal {
  code: keyof typeof POST_REFUSALS;
  text: string;
}

export function canPost(room: RoomRecord, user: string): boolean {
  if (room.type === 'channel' || room.readOnly) return canManage(room, user);
  // The owner may have left the member list and still writes, as clients tell him.
  return (room.members.includes(user) || room.owner === user) && memberCan(room, user, 'sendMessages');
}

/** Why the user may not post; null when he may. */
export function postRefusal(room: RoomRecord, user: string): PostRefusal | null {
  if (canPost(room, user)) return null;
  const refuse = (code: PostRefusal['code']): PostRefusal => ({ code, text: POST_REFUSALS[code] });
  if (room.type === 'channel') return refuse('channel');
  if (isBanned(room, user)) return refuse('banned');
  if (room.readOnly) return refuse('readonly');
  return refuse(room.members.includes(user) ? 'no-send' : 'not-member');
}

export function canPin(room: RoomRecord, user: string): boolean {
  if (!user || isBanned(room, user)) return false;
  if (room.type === 'channel') return canManage(room, user);
  return takesPart(room, user) && memberCan(room, user, 'pinMessages');
}

/** Who adds participants and hands out the link into a private room. */
export const canInvite = (room: RoomRecord, user: string): boolean =>
  canManage(room, user) ||
  (room.type === 'group' && room.members.includes(user) && memberCan(room, user, 'addMembers'));
