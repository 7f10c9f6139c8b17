/** Which reactions a room allows. */
import { AppError } from '@tarvesk/basics';
import { type Fields, textsOf } from '@tarvesk/wire';
import { DEFAULT_REACTIONS, MAX_REACTIONS } from './make-room.ts';
import { canManage } from './roles.ts';
import type { RoomRecord } from './types.ts';

const EMOJIS_MAX = 64;
/** In UTF-16 units; the longest joined emoji need about half of it. */
const EMOJI_LENGTH_MAX = 64;

export const isReaction = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= EMOJI_LENGTH_MAX;

/** Which reactions the room offers. */
export function setRoomReactions(room: RoomRecord, actor: string, patch: Fields): RoomRecord {
  if (!canManage(room, actor)) throw new AppError('Менять настройки реакций может владелец или админ');
  const { reactionsEnabled, paidReactionsEnabled, reactionEmojis, maxReactions } = patch;
  if (reactionsEnabled != null) room.reactionsEnabled = Boolean(reactionsEnabled);
  if (paidReactionsEnabled != null) room.paidReactionsEnabled = Boolean(paidReactionsEnabled);
  if (Array.isArray(reactionEmojis)) {
    room.reactionEmojis = textsOf(reactionEmojis).filter(isReaction).slice(0, EMOJIS_MAX);
  }
  if (!room.reactionEmojis?.length) room.reactionEmojis = [...DEFAULT_REACTIONS];
  if (maxReactions != null) {
    const most = Math.floor(Number(maxReactions)) || MAX_REACTIONS;
    room.maxReactions = Math.min(MAX_REACTIONS, Math.max(1, most));
  }
  return room;
}
