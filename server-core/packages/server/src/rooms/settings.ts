/** The settings that owner and admins change with one patch. */

import { AppError } from '@tarvesk/basics';
import { DEFAULT_PERMS, PERM_KEYS } from '@tarvesk/client/room-rights';
import { asText, type Fields, isFields, isUserId } from '@tarvesk/wire';
import { cleanMeta, lockSupported, sectionsSupported } from '../sections/index.ts';
import { mediaDriveDaysOf } from './make-room.ts';
import { withEntry } from './maps.ts';
import { canManage, participantsOf } from './roles.ts';
import { slowModeSecOf } from './slow-mode.ts';
import type { Perms, RoomRecord } from './types.ts';
import type { RoomView } from './view.ts';

/** Rooms with a journal have comments and sections: channels, and groups on a shared key. */
const commentsSupported = sectionsSupported;

/** Whether posts of the whole room can be commented on. A section may have a switch of its own. */
export const commentsOn = (room: RoomRecord): boolean => Boolean(room.comments) && commentsSupported(room);

const permsIn = (value: Fields): Partial<Perms> =>
  Object.fromEntries(
    PERM_KEYS.filter((key) => Object.hasOwn(value, key)).map((key) => [key, Boolean(value[key])]),
  );

function editorsFrom(room: RoomRecord, list: readonly unknown[]): string[] {
  const eligible = new Set([...participantsOf(room), ...(room.moderators ?? [])]);
  return [...new Set(list.map(asText))].filter((user) => eligible.has(user));
}

function exceptionsFrom(value: Fields): Record<string, Partial<Perms>> {
  const exceptions = Object.entries(value).map(
    ([user, perms]) => [user, permsIn(isFields(perms) ? perms : {})] as const,
  );
  return Object.fromEntries(
    exceptions.filter(([user, perms]) => isUserId(user) && Object.keys(perms).length > 0),
  );
}

/** Changes one user's exception and leaves the others: two admins may edit different users at once. */
function setException(room: RoomRecord, { userId, perms }: Fields): void {
  if (!isUserId(userId)) return;
  const user = userId;
  if (canManage(room, user)) {
    throw new AppError('У владельца и админов все права — исключения к ним не применяются');
  }
  const exception = permsIn(isFields(perms) ? perms : {});
  const left = Object.keys(exception).length > 0 ? exception : undefined;
  room.permExceptions = withEntry(room.permExceptions, user, left);
}

type Setting = (room: RoomRecord, value: unknown) => void;
type Switch = 'historyVisible' | 'gifsEnabled' | 'membersHidden' | 'sectionsOn' | 'pwLock' | 'comments';

/** A setting that is on or off. It can only be turned on where the room `isSupported`. */
const onOff =
  (name: Switch, isSupported: (room: RoomRecord) => boolean = () => true, refusal = ''): Setting =>
  (room, value) => {
    if (value && !isSupported(room)) throw new AppError(refusal);
    room[name] = Boolean(value);
  };

/** The settings are applied in this order, since `pwLock` looks at the new `privacy`. */
const SETTINGS: Partial<Record<keyof RoomView | 'permException', Setting>> = {
  privacy(room, value) {
    if (value === 'public' || value === 'private') room.privacy = value;
  },
  slowModeSec(room, value) {
    room.slowModeSec = slowModeSecOf(value);
  },
  historyVisible: onOff('historyVisible'),
  historyRule(room, value) {
    room.historyRule = cleanMeta(value) ?? undefined;
  },
  gifsEnabled: onOff('gifsEnabled'),
  mediaDriveDays(room, value) {
    room.mediaDriveDays = mediaDriveDaysOf(value);
  },
  membersHidden: onOff('membersHidden'),
  sectionsOn: onOff(
    'sectionsOn',
    sectionsSupported,
    'Подпапки работают в группах на общем ключе и в каналах — сначала переведите группу на общий ключ',
  ),
  pwLock: onOff('pwLock', lockSupported, 'Закрыть паролем можно только частную группу'),
  comments: onOff(
    'comments',
    commentsSupported,
    'Комментарии работают в каналах и группах на общем ключе — сначала переведите группу на общий ключ',
  ),
  editors(room, value) {
    if (Array.isArray(value)) room.editors = editorsFrom(room, value);
  },
  perms(room, value) {
    if (isFields(value)) room.perms = { ...DEFAULT_PERMS, ...room.perms, ...permsIn(value) };
  },
  permExceptions(room, value) {
    if (isFields(value)) room.permExceptions = exceptionsFrom(value);
  },
  permException(room, value) {
    if (isFields(value)) setException(room, value);
  },
};

/** Throws when a setting is refused. `room` is half changed then, and must not be saved. */
export function setRoomSettings(room: RoomRecord, actor: string, patch: Fields): RoomRecord {
  if (!canManage(room, actor)) throw new AppError('Менять настройки может владелец или админ');
  for (const [key, apply] of Object.entries(SETTINGS)) {
    const value = patch[key] ?? null;
    if (value !== null) apply(room, value);
  }
  return room;
}
