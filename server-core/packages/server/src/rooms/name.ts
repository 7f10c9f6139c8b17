/** How long a room's name may be, when the room is made and when somebody changes its name. */
import { AppError } from '@tarvesk/basics';
import { looksLikeRoomId } from '@tarvesk/client/room-rights';
import { asText } from '@tarvesk/wire';

const MAX_FIRST = 1000;
const MAX_CHANGED = 120;

export const firstNameOf = (value: unknown): string => asText(value).slice(0, MAX_FIRST);

export function changedNameOf(value: unknown): string {
  const name = asText(value).trim().slice(0, MAX_CHANGED);
  if (name && !looksLikeRoomId(name)) return name;
  throw new AppError('Название группы не может быть пустым или идентификатором');
}
