/** Which reactions a room offers, and how many different ones a post may have. */
import { AppError } from '@tarvesk/basics';
import { type Fields, textsOf } from '@tarvesk/wire';
import { canManage } from './roles.ts';
import type { RoomRecord } from './types.ts';

/** Thumbs up, heart, fire, party, grin, tears, applause, folded hands. */
export const DEFAULT_REACTIONS: readonly string[] = ['👍', '❤️', '🔥', '🎉', '😁', '😢', '👏', '🙏'];
const MAX_OFFERED = 64;
/** The most different reactions on one post. */
export const MAX_REACTIONS = 11;
/** The longest reaction, in UTF-16 units. The longest emojis have about 15. */
const EMOJI_LENGTH_MAX = 64;

export const isReaction = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= EMOJI_LENGTH_MAX;

export const reactionsOf = ({ reactionEmojis }: RoomRecord): readonly string[] =>
  reactionEmojis?.length ? reactionEmojis : DEFAULT_REACTIONS;

export const maxReactionsOf = ({ maxReactions }: RoomRecord): number => maxReactions || MAX_REACTIONS;

export function setRoomReactions(room: RoomRecord, actor: string, patch: Fields): RoomRecord {
  if (!canManage(room, actor)) throw new AppError('Менять настройки реакций может владелец или админ');
  const { reactionsEnabled, paidReactionsEnabled, reactionEmojis, maxReactions } = patch;
  if (reactionsEnabled != null) room.reactionsEnabled = Boolean(reactionsEnabled);
  if (paidReactionsEnabled != null) room.paidReactionsEnabled = Boolean(paidReactionsEnabled);
  if (Array.isArray(reactionEmojis)) {
    room.reactionEmojis = textsOf(reactionEmojis).filter(isReaction).slice(0, MAX_OFFERED);
  }
  if (!room.reactionEmojis?.length) room.reactionEmojis = [...DEFAULT_REACTIONS];
  if (maxReactions != null) {
    const most = Math.floor(Number(maxReactions)) || MAX_REACTIONS;
    room.maxReactions = Math.min(MAX_REACTIONS, Math.max(1, most));
  }
  return room;
}
