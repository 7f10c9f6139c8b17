/** The short labels beside participants' names. They give no right. */

import { AppError } from '@tarvesk/basics';
import { cleanTag } from '@tarvesk/client/room-rights';
import { withEntry } from './maps.ts';
import { memberCan } from './perms.ts';
import { canManage, rank, takesPart } from './roles.ts';
import type { RoomRecord } from './types.ts';

export function canSetTag(room: RoomRecord, actor: string, target: string): boolean {
  if (!actor || !target || !takesPart(room, target)) return false;
  if (canManage(room, actor)) return actor === target || rank(room, actor) > rank(room, target);
  return (
    actor === target &&
    room.type === 'group' &&
    room.members.includes(actor) &&
    memberCan(room, actor, 'changeOwnTag')
  );
}

/** An empty tag removes it. */
export function setMemberTag(room: RoomRecord, actor: string, target: string, tag: unknown): RoomRecord {
  if (!canSetTag(room, actor, target)) {
    throw new AppError(
      actor === target
        ? 'В этой группе нельзя менять свой тег: право «Смена своего тега» выключено'
        : 'Недостаточно прав, чтобы менять тег этого участника',
    );
  }
  room.tags = withEntry(room.tags, target, cleanTag(tag) || undefined);
  return room;
}
