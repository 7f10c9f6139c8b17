/** Reads which user an operation is about. */
import { isUserId } from '@tarvesk/wire';
import { Refusal } from '../context.ts';

export function targetOf(userId: unknown): string {
  if (isUserId(userId)) return userId;
  throw new Refusal('Не указан участник', { status: 400 });
}
