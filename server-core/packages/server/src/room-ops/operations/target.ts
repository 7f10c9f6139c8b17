/** Reads whom an operation is about. */
import { isUserId } from '@tarvesk/wire';
import { Refusal, refuse } from '../context.ts';

export function targetOf(userId: unknown): string {
  if (isUserId(userId)) return userId;
  throw new Refusal(refuse(400, 'Не указан участник'));
}
