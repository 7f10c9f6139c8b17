import { isUserId } from '../accounts/index.ts';
import { Refusal, refuse } from './context.ts';

const USER_ID_MAX = 320;

/** The user whom an operation is about. Whatever is stored in a room goes to every participant, so it is bounded. */
export function targetOf(userId: unknown): string {
  if (isUserId(userId) && userId.length <= USER_ID_MAX) return userId;
  throw new Refusal(refuse(400, 'Не указан участник'));
}
