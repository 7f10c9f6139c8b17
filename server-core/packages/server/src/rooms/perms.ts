/** Who may post and invite, and the reason when somebody may not. */
import { canManage, effectivePerms, isBanned } from './roles.ts';
import type { PermKey, RoomRecord } from './types.ts';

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
  // An owner who has left the group still writes there, and apps show the owner a text field.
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

/** Whether the user may add participants and hand out the link into a private room. */
export const canInvite = (room: RoomRecord, user: string): boolean =>
  canManage(room, user) ||
  (room.type === 'group' && room.members.includes(user) && memberCan(room, user, 'addMembers'));
