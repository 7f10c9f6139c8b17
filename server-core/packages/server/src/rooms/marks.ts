/** Pinned messages, and kept ones, which the room's auto-delete period spares. The homeserver has no text of them. */
import { AppError } from '@tarvesk/basics';
import { textsOf } from '@tarvesk/wire';
import { canManage, canPin } from './roles.ts';
import type { KeepEntry, PinEntry, RoomRecord } from './types.ts';

/** The most pinned messages of a room, whoever has pinned them. */
export const PIN_MAX = 50;
const KEEP_MAX = 500;
/** The most files of a kept message. Usually there are two, the file and its preview. */
const KEPT_FILES_MAX = 10;
/** The longest id of a post, comment or message. */
export const ID_MAX = 128;
const AUTHOR_MAX = 199;

const entriesOf = <Entry>(list: readonly Entry[] | undefined): Entry[] =>
  Array.isArray(list) ? list.filter(Boolean) : [];

function msgIdOf(value: unknown): string {
  if (typeof value === 'string' && value && value.length <= ID_MAX) return value;
  throw new AppError('Неверное сообщение');
}

/** The list with `added` at its end, or without the mark of `msgId`. Beyond `max` the oldest mark goes. */
const withMark = <Entry extends KeepEntry>(
  list: readonly Entry[] | undefined,
  msgId: string,
  added: Entry | null,
  max: number,
): Entry[] => {
  const others = entriesOf(list).filter((entry) => entry.msgId !== msgId);
  return (added ? [...others, added] : others).slice(-max);
};

export function pinMessage(
  room: RoomRecord,
  actor: string,
  message: unknown,
  { unpin, from, now }: { unpin?: unknown; from?: unknown; now: number },
): RoomRecord {
  if (!canPin(room, actor)) {
    throw new AppError(
      room.type === 'channel'
        ? 'Закреплять в канале могут владелец и админы'
        : 'Вам запрещено закреплять сообщения в этой группе',
    );
  }
  const msgId = msgIdOf(message);
  const author = typeof from === 'string' && from && from.length <= AUTHOR_MAX ? { from } : {};
  const pin: PinEntry = { msgId, by: actor, at: now, ...author };
  room.pinned = withMark(room.pinned, msgId, unpin ? null : pin, PIN_MAX);
  return room;
}

export function keepMessage(
  room: RoomRecord,
  actor: string,
  message: unknown,
  { off, now, mediaIds }: { off?: unknown; now: number; mediaIds?: unknown },
): RoomRecord {
  if (!canManage(room, actor)) throw new AppError('Помечать «не удалять» могут владелец и админы');
  const msgId = msgIdOf(message);
  const media = textsOf(mediaIds)
    .filter((id) => id.length <= ID_MAX)
    .slice(0, KEPT_FILES_MAX);
  const kept = { msgId, by: actor, at: now, ...(media.length > 0 && { media }) };
  room.keep = withMark(room.keep, msgId, off ? null : kept, KEEP_MAX);
  return room;
}

export const keepSet = (room: RoomRecord): Set<string> =>
  new Set(entriesOf(room.keep).map(({ msgId }) => msgId));

export const keptMedia = (room: RoomRecord): Set<string> =>
  new Set(entriesOf(room.keep).flatMap(({ media = [] }) => media));

/** Takes away the pins and keep marks of deleted messages. False when there were none. */
export function unpinGone(room: RoomRecord, msgIds: readonly string[]): boolean {
  const gone = new Set(msgIds);
  const pinned = entriesOf(room.pinned).filter(({ msgId }) => !gone.has(msgId));
  const keep = entriesOf(room.keep).filter(({ msgId }) => !gone.has(msgId));
  const before = entriesOf(room.pinned).length + entriesOf(room.keep).length;
  if (pinned.length + keep.length === before) return false;
  room.pinned = pinned;
  room.keep = keep;
  return true;
}
