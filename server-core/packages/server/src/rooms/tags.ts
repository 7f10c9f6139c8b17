/** The short labels beside participants' names. They give no right. */

import { AppError } from '@tarvesk/basics';
import { cleanTag } from '@tarvesk/client/room-rights';
import { withEntry } from './maps.ts';
import { canSetTag } from './roles.ts';
import type { RoomRecord } from './types.ts';

/** Gives a participant a label. An empty one removes it. */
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
